/*
 * Turns the command line and the settings saved by the web page into one options value. parse
 * builds a table whose entries point into that value, lets it fill the fields, and then checks how
 * they fit together. applySettings comes after it, since it needs the state directory and the set
 * of given options to know what the saved file may replace. Counts that can't be read from that
 * file are taken from the last run's state. restartArgs runs parse again to find out whether a
 * command line would still reset.
 */
#include "cmd/tarnwel-server/options.h"

#include <algorithm>
#include <cstdlib>

#include "base/join.h"
#include "base/text.h"
#include "cmd/tarnwel-server/state_file.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/drivers/all/all.h"
#include "platform/files/files.h"

namespace tarnwel {
namespace {

// Replaces only the first occurrence; a text without the placeholder comes back unchanged.
std::string fill(std::string text, std::string_view place, std::string_view value) {
    const auto at = text.find(place);
    return at == text.npos ? text : text.replace(at, place.size(), value);
}

// The entries hold pointers to the fields of `to` and to `showVersion`, so both must stay in place
// until the table has parsed.
std::vector<Option> tableOf(options& to, bool& showVersion) {
    std::vector<Option> table{
        {"dir", &to.dir,
         "state directory: the setup code, the fabrics with their private keys, and the settings"},
        {"iface", &to.iface,
         "network interface to advertise on (default: the first Ethernet-like one with an IPv4 "
         "address)"},
        {"port", &to.port, "UDP port"},
        {"api", &to.apiAddr, "address for the settings API, such as 127.0.0.1:8740 (default: off)"},
        {"api-token-file", &to.apiTokenFile,
         "with -api: file holding the API's bearer token, at least 16 characters"},
        {"ntfy-token-file", &to.ntfyTokenFile, "with -ntfy: file holding an ntfy access token"},
        {"ui", &to.uiAddr,
         "address for the web page: a wizard the first time, then the dashboard, settings and log; "
         "\"off\" turns it off"},
        {"pin", &to.pin, "print the setup code and draw the QR code for Apple Home, then exit"},
        {"open", &to.open,
         "with -pin: also open a page with the QR code in the browser, when there's a desktop"},
        {"reset", &to.reset,
         "forget every home that Matter and the HomeKit bridge are paired with, so both can be "
         "paired again; later starts with the same command line forget nothing"},
        {"v", &to.verbose, "log transport diagnostics"},
        {"trace", &to.traced,
         "log every message on a secure session: headers, and the shape of Interaction Model "
         "payloads (no string contents)"},
        {"group", &to.group,
         "macOS app group: keep the state in that group's container, as the helper Tarnwel for Mac "
         "runs does (instead of -dir)"},
        {"version", &showVersion, "print the version and exit"},
    };
    for (const auto& setting : ui::AllSettings()) {
        // A setting without a help text gets no command-line option.
        if (setting.Help.empty()) continue;
        const auto help = fill(fill(setting.Help, "{first commands}", all::FirstCommands),
                               "{battery camera}", all::BatteryCamera);
        // Value holds one of several descriptors, depending on the setting's type. Each has a
        // member pointer, which is turned into the address of that field in `to.settings`, so the
        // option writes straight into it.
        std::visit(
            [&](const auto& value) {
                table.push_back({setting.Option, &(to.settings.*value.Of), help});
            },
            setting.Value);
    }
    return table;
}

Result<std::string> groupDir(const std::string& group) {
    // The name becomes one folder of the path below. With "..", or a slash as in "a/b", the state
    // would end up in some other folder.
    if (group.empty() || group == "." || group == ".." ||
        group.find_first_of("/\\") != std::string::npos) {
        return Error("bad -group " + Quote(group));
    }
    const auto home = homeFolder();
    if (home.empty()) return Error("-group: can't find the home folder: HOME is not set");
    return files::Join(home, "Library/Group Containers/" + group + "/helper");
}

// Stops at the first setting that doesn't fit, so the order of AllSettings decides which message
// appears: "-modes 10 -sensors 50" is refused for its modes.
Result<void> check(const options& chosen) {
    const auto& settings = chosen.settings;
    for (const auto& setting : ui::AllSettings()) {
        if (setting.Refusal.empty() || setting.Fits(settings)) continue;
        return Error(fill(setting.Refusal, "{tz}", settings.TimeZone));
    }
    if (settings.Discover && chosen.apiAddr.empty() && chosen.uiAddr.empty()) {
        return Error("-discover needs -api or -ui");
    }
    if (!chosen.ntfyTokenFile.empty() && settings.Ntfy.empty()) {
        return Error("-ntfy-token-file needs -ntfy");
    }
    return {};
}

// A home forgets the accessories that it finds missing. So of those whose saved count `isLost`,
// there are at least as many as in the last run.
void keepCounts(options& options, const std::function<bool(const std::string&)>& isLost) {
    // If there is no readable state, a fresh stateFile stands in for it.
    const auto last =
        loadState(files::Join(options.dir, "state.json")).value_or(stateFile()).Counts;
    for (const auto& [name, count, max] : helper::countOptions()) {
        // A count given on the command line stands even if it is lower: with 20 timers in the last
        // run, "-timers 4" still gives 4.
        if (options.set.contains(name) || !isLost(name) || !last.contains(name)) continue;
        // Only ever raises a count: a default of 16 and a last count of 20 give 20.
        options.settings.*count = std::max(options.settings.*count, last.at(name));
    }
}

}  // namespace

// Ends in an error, in an empty optional after -version, or in options that passed the checks.
// Leftover words are refused before the version is printed, so "-version now" fails, whereas
// "-version -port 0" prints it, as the port is checked later.
Result<std::optional<options>> parse(const std::vector<std::string>& arguments,
                                     const Options::Print& print) {
    options chosen;
    bool showVersion = false;
    Options table("tarnwel-server", tableOf(chosen, showVersion));
    TRY(table.Parse(arguments, print));
    chosen.set = table.Given();
    chosen.line = JoinTexts(arguments, " ");
    if (!chosen.group.empty()) {
        // The value of `dir` can't tell whether it was given, because it has a default; the set
        // can.
        if (chosen.set.count("dir") != 0) return Error("-dir and -group are either-or");
        TRY(chosen.dir, groupDir(chosen.group));
    }
    // Must come before check, which takes an empty address as off when it decides whether
    // -discover has what it needs.
    if (chosen.uiAddr == "off") chosen.uiAddr.clear();
    if (!table.Rest().empty()) return Error("unexpected arguments: " + ListText(table.Rest()));
    if (showVersion) {
        print(Format("{}\n", programVersion));
        return std::optional<options>();
    }
    // The port is held in a wider type than 16 bits, so 70000 is caught here rather than wrapping
    // to 4464.
    if (chosen.port == 0 || chosen.port > 65535) return Error("bad port");
    // True when exactly one of the two is empty.
    if (chosen.apiAddr.empty() != chosen.apiTokenFile.empty()) {
        return Error("-api and -api-token-file go together");
    }
    if (chosen.open && !chosen.pin) return Error("-open needs -pin");
    TRY(check(chosen));
    return std::optional(std::move(chosen));
}

// Appends "-reset=false" instead of removing -reset, as the later of two equal options wins. The
// first argument is the program itself and isn't parsed.
std::vector<std::string> restartArgs(const std::vector<std::string>& arguments) {
    auto result = arguments;
    if (arguments.size() < 2) return result;
    const auto parsed = [](auto from, auto to) {
        return parse({from, to}, [](std::string_view) {});
    };
    const auto first = arguments.begin() + 1;
    const auto chosen = parsed(first, arguments.end());
    // Only a line that parses and doesn't reset is left alone, so a second restart adds nothing
    // more. One that fails to parse, or only asks for the version, gets the addition as well.
    if (chosen && *chosen && !(*chosen)->reset) return result;
    // A final "--" may end the options or be the value of the option before it. If the line also
    // parses without it, it ends them, and the addition has to go in front: "-reset --" becomes
    // "-reset -reset=false --". In "-name --" it is the name, so the addition goes last.
    const bool afterWords = arguments.back() == "--" && parsed(first, arguments.end() - 1);
    result.insert(result.end() - (afterWords ? 1 : 0), "-reset=false");
    return result;
}

void applySettings(options& options, const Logf& logf) {
    const auto saved = ui::LoadSettings(files::Join(options.dir, ui::SettingsFile));
    if (!saved) {
        logf("{}; using the flags alone", saved.error());
        // Nothing of the file is known, so each count is treated as lost.
        return keepCounts(options, [](const std::string&) { return true; });
    }
    const auto leaveOut = [&](std::string_view what) {
        logf("{}: left out {}", ui::SettingsFile, what);
    };
    for (const auto& fault : saved->Faults) leaveOut(fault);
    // Options in the set keep their value from the command line; the rest take the saved one if it
    // fits.
    auto [settings, unfit] = saved->Apply(options.settings, options.set);
    for (const auto& [option, problem] : unfit) leaveOut(Format("{}: {}", option, problem));
    // parse refuses this combination, but here it comes from the file, so the server starts
    // without discovery instead.
    if (settings.Discover && options.apiAddr.empty() && options.uiAddr.empty()) {
        settings.Discover = false;
        leaveOut("discover: it needs -api or -ui");
    }
    // Has to happen before keepCounts, which compares the last counts with these.
    options.settings = std::move(settings);
    // Each count was readable, so a lower one was chosen and may fall, such as from 20 to 18.
    if (unfit.empty() && saved->Lost.empty()) return;
    keepCounts(options, [&unfit = unfit, &saved](const std::string& option) {
        return unfit.contains(option) || saved->Lost.contains(option);
    });
}

Result<void> parseOnly(Options& options, const std::vector<std::string>& arguments,
                       const Options::Print& print) {
    TRY(options.Parse(arguments, print));
    if (!options.Rest().empty()) return Error("unexpected arguments: " + ListText(options.Rest()));
    return {};
}

Options::Print printer(Console& console) {
    // Keeps a reference, so the console must outlive the returned function.
    return [&console](std::string_view text) { console.Print(text); };
}

std::string homeFolder() {
    const char* home = std::getenv("HOME");
    return home == nullptr ? "" : home;
}

std::string defaultDir() { return files::Join(homeFolder(), ".tarnwel-server"); }

}  // namespace tarnwel
