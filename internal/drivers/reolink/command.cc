#include "internal/drivers/reolink/command.h"

#include <algorithm>
#include <map>

#include "base/join.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/reolink/protocol/settings.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using driver::Call;

constexpr Duration settingsTimeout = 90s;

constexpr ErrorKind errUsage{
    "reolink probe -addr IP [-udp] [-password] [-webhook] [-settings] "
    "[-video [-trace] [-sharper FILE]]\n"
    "reolink secure-video -camera NAME [-dir DIR] on|off\n"
    "reolink dump -camera NAME [-dir DIR] [-cmd N,N...]\n"
    "reolink settings -camera NAME [-dir DIR] [KEY=VALUE...]\n"
    "reolink bluetooth -ssid NAME [-uid UID] [-country US] [-v], or -scan [-uid UID]"};

Result<void> runSecureVideo(const Call& call, const Routes&) {
    static constexpr ErrorKind errAlready{"already so"};  // leaves the file untouched

    cameraChoice choice(call);
    TRY(const auto words, parseOptions(call, choice.options()));
    if (words.size() != 1 || (words[0] != "on" && words[0] != "off") || choice.name.empty()) {
        return Error("reolink secure-video -camera NAME on|off");
    }
    const bool on = words[0] == "on";

    TRY(call.MayWrite(choice.dir));
    std::string name;
    auto updated = Accounts.Update(call.Open(choice.dir), [&](auto& saved) -> Result<void> {
        TRY(auto* camera, Find(saved, choice.name));
        name = camera->Name;
        if (camera->SecureVideo == on) return errAlready;
        camera->SecureVideo = on;
        return {};
    });
    if (updated) {
        call.Say(
            Format("{}: secure video {}. Restart the helper, then remove the camera from Home and "
                   "add it again.",
                   name, words[0]));
    } else if (Is(updated.error(), errAlready)) {
        call.Say(Format("{}: secure video is already {}", name, words[0]));
    } else {
        return updated;
    }
    return {};
}

Result<std::map<std::string, std::string>> changesOf(const std::vector<std::string>& words) {
    std::map<std::string, std::string> changes;
    for (const auto& word : words) {
        const auto sign = word.find('=');
        if (sign == std::string::npos) return Error(Quote(word) + " isn't KEY=VALUE");
        changes[word.substr(0, sign)] = word.substr(sign + 1);
    }
    return changes;
}

std::string allowedValues(const protocol::Setting& setting) {
    using enum protocol::SettingKind;
    if (setting.Kind == Check || setting.Kind == Action) return "0, 1";
    if (setting.Kind == Number) return Format("{} to {}", setting.Min, setting.Max);
    return JoinTexts(setting.Choices, ", ", &protocol::Choice::Value);
}

Result<void> printSettings(const Call& call, const protocol::Changed& outcome) {
    if (!outcome.Settings) return outcome.Settings.error();
    for (const auto& setting : *outcome.Settings) {
        call.Say(Format("{:<10} {:<14} {} ({}): {}", setting.Key, OneLine(setting.Value),
                        setting.Label, allowedValues(setting), setting.Help));
    }
    for (const auto& problem : outcome.Problems) call.Say("problem: " + problem);
    if (!outcome.Problems.empty()) return Error("some settings didn't take");
    return {};
}

Result<void> runSettings(const Call& call, const Routes& routes) {
    cameraChoice choice(call);
    TRY(const auto words, parseOptions(call, choice.options()));
    if (choice.name.empty()) return Error("reolink settings -camera NAME [KEY=VALUE...]");
    TRY(const auto changes, changesOf(words));
    TRY(const auto camera, choice.load(call));

    const Scope limited(call.Ctx, settingsTimeout);
    const auto dial = OnlyTo(camera, call.Open(choice.dir), routes.To(camera));
    return WithCamera(limited, dial, [&](const Context&, protocol::Conn& conn) {
        if (changes.empty()) return printSettings(call, {protocol::Settings(limited, conn), {}});
        return printSettings(call,
                             protocol::SetSettings(limited, conn, changes, zone::Zone::Local()));
    });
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
    if (call.Words.empty()) return errUsage;
    const auto* asked = std::ranges::find(verbs, call.Words[0], &verb::name);
    if (asked == std::end(verbs)) return errUsage;
    const auto outcome = asked->run(call, routes);
    return !outcome && Is(outcome.error(), ErrHelp) ? Result<void>() : outcome;
}

Result<std::vector<std::string>> parseOptions(const Call& call, std::vector<Option> table) {
    Options options("tarnwel-server reolink " + call.Words[0], std::move(table));
    TRY(options.Parse({call.Words.begin() + 1, call.Words.end()},
                      [&](std::string_view text) { call.Console.Print(text); }));
    return options.Rest();
}

Result<void> parseOnlyOptions(const Call& call, std::vector<Option> table) {
    TRY(const auto words, parseOptions(call, std::move(table)));
    if (!words.empty()) return Error("unexpected arguments: " + ListText(words));
    return {};
}

std::vector<Option> cameraChoice::options() {
    return {{"dir", &dir, "state directory"},
            {"camera", &name, "the camera's name in Home, its UID or its serial number"}};
}

Result<Account> cameraChoice::load(const Call& call) const {
    TRY(auto saved, Accounts.Load(call.Open(dir)));
    TRY(const auto* camera, Find(saved, name));
    return *camera;
}

}  // namespace tarnwel::reolink
