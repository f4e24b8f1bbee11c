/*
 * Runs the "reolink" subcommands of the command line. RunCommand looks up the first word in a
 * table and calls that verb's function, which parses its options into local variables before it
 * does any work. Settings and dump then load a saved camera and talk to it; secure-video changes
 * only the saved account; bluetooth needs no saved camera, since it deals with one that isn't on
 * the network yet. A request for help travels up as ErrHelp and becomes a success in RunCommand.
 */
#include "internal/drivers/reolink/command.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/reolink/bluetooth/send.h"
#include "internal/drivers/reolink/protocol/settings.h"
#include "internal/drivers/reolink/udp/transport.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using driver::Call;
using protocol::Channel;

// Covers connecting as well as reading and changing the settings.
constexpr Duration settingsTimeout = 90s;
// Longer than the limits inside it: 20 s to search, 20 s to connect, 15 s for the handshake and 40
// s for the reply make 95 s. If it were shorter than these, a silent camera could end in a plain
// timeout and not in ErrNoReply, which send() treats differently.
constexpr Duration bluetoothTimeout = 2min;

constexpr ErrorKind errUsage{
    "reolink probe -addr IP [-udp] [-password] [-webhook] [-settings] "
    "[-video [-trace] [-sharper FILE]]\n"
    "reolink secure-video -camera NAME [-dir DIR] on|off\n"
    "reolink dump -camera NAME [-dir DIR] [-cmd N,N...]\n"
    "reolink settings -camera NAME [-dir DIR] [KEY=VALUE...]\n"
    "reolink bluetooth -ssid NAME [-uid UID] [-country US] [-v], or -scan [-uid UID]"};

// Returns the words after the options, or fails with ErrHelp.
Result<std::vector<std::string>> parseOptions(const Call& call, std::vector<Option> table) {
    // The first word is the verb itself. RunCommand makes sure that there is one.
    Options options("tarnwel-server reolink " + call.Words[0], std::move(table));
    TRY(options.Parse({call.Words.begin() + 1, call.Words.end()},
                      [&](std::string_view text) { call.Console.Print(text); }));
    return options.Rest();
}

// The options that select a saved camera.
struct cameraChoice {
    // The default directory holds unless -dir replaces it.
    explicit cameraChoice(const Call& call) : dir(call.DefaultDir) {}

    // The table points at this object's members, and parsing writes through those pointers. The
    // object must stay where it is until parsing is done.
    std::vector<Option> options() {
        return {{"dir", &dir, "state directory"},
                {"camera", &name, "the camera's name in Home, its UID or its serial number"}};
    }
    // Call it after parsing; before that, the name is still empty.
    Result<Account> load(const Call& call) const {
        TRY(const auto saved, Accounts.Load(call.Open(dir)));
        return Find(saved, name);
    }

    std::string dir;
    std::string name;
};

// "reolink secure-video": offers a camera to Home as an H.265 camera, or no longer.

Result<void> runSecureVideo(const Call& call, const Routes&) {
    cameraChoice choice(call);
    TRY(const auto words, parseOptions(call, choice.options()));
    // Checked before anything is opened, so a mistyped word changes nothing.
    if (words.size() != 1 || (words[0] != "on" && words[0] != "off") || choice.name.empty()) {
        return Error("reolink secure-video -camera NAME on|off");
    }
    const bool on = words[0] == "on";

    // Comes before loading and changing, so a caller who may not write is turned away first.
    TRY(call.MayWrite(choice.dir));
    TRY(const auto camera, choice.load(call));
    // Changes the saved account, not the copy in `camera`. The result tells whether anything was
    // different, and only then is the user asked to restart.
    TRY(const bool changed,
        Amend(call.Open(choice.dir), camera, [&](Account& saved) { saved.SecureVideo = on; }));
    call.Say(changed ? Format("{}: secure video {}. Restart the helper, then remove the camera "
                              "from Home and add it again.",
                              camera.Name, words[0])
                     : Format("{}: secure video is already {}", camera.Name, words[0]));
    return {};
}

// "reolink settings": lists a camera's settings, or changes them.

Result<cards::CameraValues> changesOf(const std::vector<std::string>& words) {
    // Splits at the first "=", so name=a=b sets name to "a=b", and name= sets it to an empty text.
    // If a key is repeated, the last value counts. Without words there are no changes, and the
    // settings are just listed.
    cards::CameraValues changes;
    for (const auto& word : words) {
        const auto sign = word.find('=');
        if (sign == std::string::npos) return Error(Quote(word) + " isn't KEY=VALUE");
        changes[word.substr(0, sign)] = word.substr(sign + 1);
    }
    return changes;
}

// The values as the user types them after KEY=. Switches and actions take 0 or 1, numbers show
// their range, and other kinds list their choices.
std::string allowedValues(const protocol::Setting& setting) {
    using enum cards::Control;
    if (setting.Kind == Check || setting.Kind == Action) return "0, 1";
    if (setting.Kind == Number) return Format("{} to {}", setting.Min, setting.Max);
    return JoinTexts(setting.Choices, ", ", &protocol::Choice::Value);
}

Result<void> printSettings(const Call& call, const cards::CameraAnswer& answer) {
    // Here there is nothing to list. Single settings that failed are different: the list is still
    // printed, then each problem, and the error at the end makes the command fail.
    if (answer.Failure) return *answer.Failure;
    for (const auto& setting : answer.Settings) {
        // The value comes from the camera, so it is kept to one line; a line break in it would
        // upset the columns.
        call.Say(Format("{:<10} {:<14} {} ({}): {}", setting.Key, OneLine(setting.Value),
                        setting.Label, allowedValues(setting), setting.Help));
    }
    for (const auto& problem : answer.Problems) call.Say("problem: " + problem);
    if (!answer.Problems.empty()) return Error("some settings didn't take");
    return {};
}

Result<void> runSettings(const Call& call, const Routes& routes) {
    cameraChoice choice(call);
    TRY(const auto words, parseOptions(call, choice.options()));
    if (choice.name.empty()) return Error("reolink settings -camera NAME [KEY=VALUE...]");
    // The words are checked before the camera is loaded or contacted.
    TRY(const auto changes, changesOf(words));
    TRY(const auto camera, choice.load(call));

    const Scope limited(call.Ctx, settingsTimeout);
    const auto dial = OnlyTo(camera, call.Open(choice.dir), routes.To(camera));
    // The callback uses the same limit as the connection, so a slow connection leaves less of the
    // 90 s for the settings.
    return WithCamera(limited, dial, [&](const Context&, protocol::Conn& conn) {
        return printSettings(call,
                             protocol::SetSettings(limited, conn, changes, zone::Zone::Local()));
    });
}

// "reolink dump": prints a saved camera's own documents, as it sends them.

enum class when : uint8_t { Always, Named };

// A command that dump may send, with the channel it must be asked on. The label is only for the
// output.
struct reading {
    uint32_t command;
    Channel channel;
    // Always means that a plain dump includes it; Named means that it is asked only if -cmd gives
    // its number.
    when dumped;
    std::string_view label;
};

// The only commands allowed here, so that a typing error can't change a camera.
constexpr reading readings[] = {
    {26, Channel::Video, when::Always, "picture (Image/Isp)"},
    {44, Channel::Video, when::Always, "on-screen text (Osd)"},
    {46, Channel::Video, when::Always, "motion (MdAlarm)"},
    {52, Channel::Video, when::Always, "privacy mask"},
    {54, Channel::Video, when::Always, "recording (RecordCfg)"},
    {81, Channel::Video, when::Always, "recording on (Record)"},
    {208, Channel::Video, when::Always, "lights (LED, infrared)"},
    {212, Channel::Video, when::Always, "motion sensor (PIR)"},
    {217, Channel::Video, when::Always, "email times"},
    {232, Channel::Video, when::Always, "siren on alarm (AudioAlarm)"},
    {253, Channel::Video, when::Always, "battery"},
    {264, Channel::Video, when::Always, "sound (AudioCfg)"},
    {289, Channel::Video, when::Always, "spotlight (WhiteLed)"},
    {296, Channel::Video, when::Always, "day and night"},
    {299, Channel::Video, when::Always, "AI detection (AiCfg)"},
    {594, Channel::Video, when::Always, "pre-recording"},
    {626, Channel::Video, when::Always, "battery mode"},
    {655, Channel::Video, when::Always, "longer recording for AI"},
    {102, Channel::Host, when::Always, "SD card (HddInfo)"},
    {104, Channel::Host, when::Always, "clock (General)"},
    {574, Channel::Video, when::Always, "privacy mode"},
    {56, Channel::Video, when::Named, "video (Enc)"},
    {146, Channel::Host, when::Named, "video choices (StreamInfoList)"},
    {151, Channel::Host, when::Named, "picture and video abilities (AbilityInfo)"},
    {190, Channel::Video, when::Named, "pan and tilt views (PtzPreset)"},
    {199, Channel::Host, when::Named, "support"},
    {433, Channel::Video, when::Named, "pan and tilt position"},
    {252, Channel::Host, when::Named, "battery list"},
    {628, Channel::Video, when::Named, "AI settings"},
    {763, Channel::Video, when::Named, "tamper alarm"},
};

// An empty list selects the rows marked Always, in the order of the table. Otherwise the order is
// the user's, and a number given twice is asked twice. One bad entry refuses the whole list.
Result<std::vector<reading>> readingsOf(std::string_view list) {
    std::vector<reading> chosen;
    if (list.empty()) {
        std::ranges::copy_if(readings, std::back_inserter(chosen),
                             [](const reading& one) { return one.dumped == when::Always; });
        return chosen;
    }
    for (const auto piece : Split(list, ',')) {
        // Trimmed, so "26, 44" works as well as "26,44".
        const auto number = ParseNumber<uint32_t>(Trim(piece));
        if (!number) return Errorf("-cmd: {} isn't a number", Quote(piece));
        const auto* known = std::ranges::find(readings, *number, &reading::command);
        // This check keeps other commands from the camera: 25 isn't in the table, so it is refused
        // before a connection is made.
        if (known == std::end(readings)) {
            return Errorf("-cmd: {} isn't one of the read-only commands here", *number);
        }
        // The whole row is taken, so the user doesn't have to know the command's channel.
        chosen.push_back(*known);
    }
    return chosen;
}

// Fails only if it is useless to continue.
Result<void> dump(const Call& call, protocol::Conn& conn, const reading& one) {
    // A reply is printed with its status, whatever that is, so a command that the camera turns
    // down still shows up in the dump.
    const auto reply = conn.Ask(call.Ctx, one.channel, one.command);
    if (reply) {
        call.Say(
            Format("== {} {}: {}\n{}", one.command, one.label, reply->Status, reply->Document));
        return {};
    }
    const auto& why = reply.error();
    call.Say(Format("== {} {}: {}", one.command, one.label, why));
    // After these the connection is of no more use, or the caller has stopped, and the remaining
    // commands would fail too. Other errors concern this one command, so they are printed and the
    // dump goes on.
    if (Is(why, ErrEnd) || Is(why, ErrCutShort) || Is(why, ErrClosed) || call.Ctx.Ended()) {
        return why;
    }
    return {};
}

Result<void> runDump(const Call& call, const Routes& routes) {
    cameraChoice choice(call);
    std::string list;
    // These options point at `choice` and `list`, which are filled in by the parsing below and
    // mustn't be read before it.
    auto options = choice.options();
    options.push_back(
        {"cmd", &list, "only these commands, comma-separated (any number; read-only ones only)"});
    TRY(parseOptions(call, options));
    if (choice.name.empty()) return Error("reolink dump -camera NAME");
    TRY(const auto chosen, readingsOf(list));
    TRY(const auto camera, choice.load(call));

    const auto dumpAll = [&](const Context&, protocol::Conn& conn) -> Result<void> {
        // Asks one command after the other and stops at the first error that dump() returns.
        for (const auto& one : chosen) TRY(dump(call, conn, one));
        return {};
    };
    return WithCamera(call.Ctx, routes.To(camera), dumpAll);
}

// "reolink bluetooth": lists the cameras that are waiting for a Wi-Fi, or sends it to one.

Result<void> scan(const Call& call, const std::string& uid, const Logf& trace) {
    TRY(const auto client, bluez::Client::Open(call.Ctx));
    client->Trace = trace;
    // The UID doesn't filter the list. Its name is printed so that the user can look for it among
    // the cameras below.
    if (!uid.empty()) call.Say("The UID's name: " + bluetooth::BLEName(uid));
    // Listens for the full time before the first camera is printed.
    TRY(const auto heard, bluetooth::Scan(call.Ctx, *client));
    for (const auto& camera : heard.Cameras) {
        call.Say(Format("{}  {}  {} dBm", camera.Name, camera.Address, camera.RSSI));
    }
    call.Say(Format("{} Reolink cameras waiting, of {} devices heard", heard.Cameras.size(),
                    heard.Devices));
    return {};
}

Result<void> send(const Call& call, const std::string& uid, bluetooth::BLEWiFi wifi) {
    if (wifi.SSID.empty()) {
        return Error("reolink bluetooth -ssid NAME [-uid UID] [-country US] [-v], or -scan");
    }
    // Asked for at a prompt and not as an option, so the password stays out of the shell's history
    // and the process list.
    TRY(wifi.Password, call.Console.ReadPassword(call.Ctx, "Wi-Fi password: "));
    // SendWiFi checks this again, but only after the search and the connection. Here a mistake
    // shows at once.
    TRY(bluetooth::CheckBLEWiFi(wifi));
    auto sent = bluetooth::Send(Scope(call.Ctx, bluetoothTimeout), uid, wifi);
    // No reply counts as success for the command, with a text of its own, because the camera has
    // been sent the Wi-Fi by then. Other errors are passed on.
    if (!sent && !Is(sent.error(), bluetooth::ErrNoReply)) return sent;
    call.Say(sent ? "The camera joined the Wi-Fi."
                  : "The camera took the Wi-Fi but didn't answer; it often joins anyway. Look for "
                    "it on the network in a minute.");
    return {};
}

Result<void> runBluetooth(const Call& call, const Routes&) {
    bool scanOnly = false;
    bool verbose = false;
    std::string uid;
    std::string ssid;
    // Set before the parsing, so -country overrides the environment.
    std::string country = bluetooth::Country();
    // Stray words are refused: options after them would be ignored. Without its -uid, any camera
    // could get the password.
    TRY(parseOnlyOptions(
        call, {{"scan", &scanOnly,
                "only list the Reolink cameras heard over Bluetooth, and the name each UID gives"},
               {"uid", &uid, "the camera's UID, on its label"},
               {"ssid", &ssid, "the Wi-Fi name"},
               {"country", &country, "the two-letter country for the Wi-Fi's channels"},
               {"v", &verbose, "print each step"}}));

    // BLEName hashes the exact characters, so a UID typed as "9527 0000 abcd efgh" must first
    // become 95270000ABCDEFGH.
    uid = UpperCase(uid);
    std::erase(uid, ' ');
    // An empty UID is allowed and means the only camera waiting.
    if (!uid.empty()) TRY(udp::CheckUID(uid));
    Logf trace;
    // Without -v the function stays empty, which the Bluetooth code takes as no tracing. It refers
    // to `call`, so it mustn't outlive this command.
    if (verbose) trace = [&](const std::string& line) { call.Say("  " + line); };

    // A scan needs neither the Wi-Fi's name nor its country, so these aren't checked before it.
    if (scanOnly) return scan(call, uid, trace);
    // The password is still empty here; send() fills it in. The country is put in capitals because
    // CheckBLEWiFi refuses "us".
    return send(call, uid, {.SSID = ssid, .Country = UpperCase(country), .Trace = trace});
}

struct verb {
    std::string_view name;
    Result<void> (*run)(const Call&, const Routes&);
};

constexpr verb verbs[] = {
    {"probe", runProbe},       {"secure-video", runSecureVideo}, {"dump", runDump},
    {"settings", runSettings}, {"bluetooth", runBluetooth},
};

}  // namespace

Result<void> RunCommand(const Call& call, const Routes& routes) {
    // Also protects the code below, which reads the first word without asking whether it exists.
    if (call.Words.empty()) return errUsage;
    const auto* asked = std::ranges::find(verbs, call.Words[0], &verb::name);
    if (asked == std::end(verbs)) return errUsage;
    const auto outcome = asked->run(call, routes);
    // The help has been printed by then, so asking for it isn't a failure.
    return !outcome && Is(outcome.error(), ErrHelp) ? Result<void>() : outcome;
}

// For verbs that take no words of their own. The error lists the stray ones.
Result<void> parseOnlyOptions(const Call& call, std::vector<Option> table) {
    TRY(const auto words, parseOptions(call, std::move(table)));
    if (!words.empty()) return Error("unexpected arguments: " + ListText(words));
    return {};
}

}  // namespace tarnwel::reolink
