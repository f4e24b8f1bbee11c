#include "cmd/tarnwel-server/options.h"

#include <algorithm>
#include <cstdlib>

#include "base/text.h"
#include "cmd/tarnwel-server/state_file.h"
#include "cmd/tarnwel-server/version.h"
#include "internal/drivers/all/all.h"
#include "internal/update/site.h"
#include "platform/files/files.h"
#include "platform/zone/zone.h"

namespace tarnwel {
namespace {

std::string aboutUpdates(const update::Site& site) {
    if (!site.IsSet()) {
        return "look for a newer version once a day, for the web page (this program knows no "
               "release site, so it never does)";
    }
    return "look on " + site.Host() +
           " for a newer version once a day, for the web page (not with -group: the app updates "
           "its helper)";
}

std::vector<Option> tableOf(options& to, bool& showVersion) {
    auto& settings = to.settings;
    return {
        {"dir", &to.dir,
         "state directory: the setup code, the fabrics with their private keys, and the settings"},
        {"name", &settings.Name, "the bridge's name, up to 32 bytes"},
        {"iface", &to.iface,
         "network interface to advertise on (default: the first Ethernet-like one with an IPv4 "
         "address)"},
        {"port", &to.port, "UDP port"},
        {"timers", &settings.Timers, "timer accessories (one per wait in a rule)"},
        {"alerts", &settings.Alerts, "alert accessories (one per notification in a rule)"},
        {"dates", &settings.Dates, "date-range accessories (one per date condition)"},
        {"modes", &settings.Modes, "house modes, each with up to 8 states"},
        {"numbers", &settings.Numbers,
         "numbers someone sets, shown in Home as a light's brightness"},
        {"counters", &settings.Counters, "counters, for \"the 3rd time within 10 minutes\""},
        {"started", &settings.Started,
         "1: a button pressed a minute after the helper starts (the power came back)"},
        {"hooks", &settings.Hooks,
         "web addresses, each a button pressed by POST /hook/<token> on the web page's port (needs "
         "-ui)"},
        {"weather", &settings.Weather,
         "1: the outside temperature, \"rain soon\" and \"frost tonight\" from Open-Meteo, for the "
         "location the app sets"},
        {"compares", &settings.Compares, "comparisons, for \"warmer inside than outside\""},
        {"sensors", &settings.Sensors,
         "made-up sensors: an average, a rate, time on today and more"},
        {"tz", &settings.TimeZone,
         "time zone for date ranges, such as America/Los_Angeles (default: the system's)"},
        {"api", &to.apiAddr, "address for the settings API, such as 127.0.0.1:8740 (default: off)"},
        {"api-token-file", &to.apiTokenFile,
         "with -api: file holding the API's bearer token, at least 16 characters"},
        {"ntfy", &settings.Ntfy,
         "ntfy topic URL that alerts' messages are also posted to (default: off)"},
        {"ntfy-token-file", &to.ntfyTokenFile, "with -ntfy: file holding an ntfy access token"},
        {"bridge", &settings.Bridge,
         Format("also run the HomeKit bridge for the devices in bridge/accounts.json "
                "(tarnwel-server {})",
                all::FirstCommands)},
        {"bridge-port", &settings.BridgePort, "with -bridge: the HomeKit bridge's TCP port"},
        {"camera-picture", &settings.CameraPicture,
         Format("with -bridge: minutes a {}'s picture in Home is kept before the camera is "
                "woken for a new one (at night that turns on a camera's spotlight); 0 wakes it "
                "every 10 seconds while Home looks",
                all::BatteryCamera)},
        {"check-updates", &settings.CheckUpdates, aboutUpdates(update::OwnSite())},
        {"history-hours", &settings.HistoryHours,
         Format("hours of the web page's graphs (dashboard and Home tab) to keep, across restarts "
                "too, 1 to {}",
                ui::MaxHistoryHours)},
        {"discover", &settings.Discover,
         "list the devices on the network at start and every 6 hours, for the web page and GET "
         "/v1/discovered"},
        {"ui", &to.uiAddr,
         "address for the web page: a wizard the first time, then the dashboard, settings and log; "
         "\"off\" turns it off"},
        {"pin", &to.pin, "print the setup code and draw the QR code for Apple Home, then exit"},
        {"open", &to.open,
         "with -pin: also open a page with the QR code in the browser, when there's a desktop"},
        {"reset", &to.reset,
         "forget every home the bridge is paired with, so it can be paired again"},
        {"v", &to.verbose, "log transport diagnostics"},
        {"trace", &to.traced,
         "log every message on a secure session: headers, and the shape of Interaction Model "
         "payloads (no string contents)"},
        {"group", &to.group,
         "macOS app group: keep the state in that group's container, as the helper Tarnwel for Mac "
         "runs does (instead of -dir)"},
        {"version", &showVersion, "print the version and exit"},
    };
}

}  // namespace

options::options() : dir(defaultDir()) {
    settings.Name = "Tarnwel Helper";
    settings.Timers = 16;
    settings.Alerts = 8;
    settings.Dates = 4;
    settings.BridgePort = 51826;
    settings.CameraPicture = 5;
    settings.CheckUpdates = true;
    settings.HistoryHours = ui::UsualHistoryHours;
}

Result<void> options::check() const {
    const auto& core = helper::countOption::Of(&helper::Counts::Timers);
    if (settings.BridgePort < 0 || settings.BridgePort > ui::MaxPort) {
        return Error("bad -bridge-port");
    }
    if (settings.Name.empty() || settings.Name.size() > ui::MaxName) {
        return Errorf("the name must be 1 to {} bytes", ui::MaxName);
    }
    if (settings.Discover && apiAddr.empty() && uiAddr.empty()) {
        return Error("-discover needs -api or -ui");
    }
    if (!ntfyTokenFile.empty() && settings.Ntfy.empty()) {
        return Error("-ntfy-token-file needs -ntfy");
    }
    if (!settings.NtfyToken.empty() && settings.Ntfy.empty()) {
        return Error("an ntfy token needs a topic");
    }
    if (settings.CameraPicture < 0 || settings.CameraPicture > ui::MaxCameraPicture) {
        return Errorf("-camera-picture is 0 to {} minutes", ui::MaxCameraPicture);
    }
    if (settings.HistoryHours < 1 || settings.HistoryHours > ui::MaxHistoryHours) {
        return Errorf("-history-hours is 1 to {}", ui::MaxHistoryHours);
    }
    if (!core.Allows(settings.Timers) || !core.Allows(settings.Alerts) ||
        !core.Allows(settings.Dates)) {
        return Errorf("-timers, -alerts and -dates are 0 to {}", core.Max);
    }
    TRY(settings.CheckMore());
    if (settings.TimeZone.empty()) return {};
    if (const auto zone = zone::Zone::Load(settings.TimeZone); !zone) {
        return Wrap("-tz", zone.error());
    }
    return {};
}

Result<std::optional<options>> parse(const std::vector<std::string>& arguments,
                                     const Options::Print& print) {
    options chosen;
    bool showVersion = false;
    Options table("tarnwel-server", tableOf(chosen, showVersion));
    TRY(table.Parse(arguments, print));
    chosen.set = table.Given();
    if (!chosen.group.empty()) {
        if (chosen.set.count("dir") != 0) return Error("-dir and -group are either-or");
        TRY(chosen.dir, groupDir(chosen.group));
    }
    if (chosen.uiAddr == "off") chosen.uiAddr.clear();
    if (!table.Rest().empty()) return Error("unexpected arguments: " + ListText(table.Rest()));
    if (showVersion) {
        print(Format("{}\n", programVersion));
        return std::optional<options>();
    }
    if (chosen.port == 0 || chosen.port > ui::MaxPort) return Error("bad port");
    if (chosen.apiAddr.empty() != chosen.apiTokenFile.empty()) {
        return Error("-api and -api-token-file go together");
    }
    if (chosen.open && !chosen.pin) return Error("-open needs -pin");
    TRY(chosen.check());
    return std::optional(std::move(chosen));
}

namespace {

// A home forgets the accessories that it finds missing. So of those whose saved count `isLost`,
// there are at least as many as in the last run.
void keepCounts(options& options, const std::function<bool(const std::string&)>& isLost) {
    const auto last =
        loadState(files::Join(options.dir, "state.json")).value_or(stateFile()).Counts;
    for (const auto& [name, count, max] : helper::countOptions()) {
        if (options.set.contains(name) || !isLost(name) || !last.contains(name)) continue;
        options.settings.*count = std::max(options.settings.*count, last.at(name));
    }
}

}  // namespace

void applySettings(options& options, const Logf& logf) {
    const auto saved = ui::LoadSettings(files::Join(options.dir, ui::SettingsFile));
    if (!saved) {
        logf("{}; using the flags alone", saved.error());
        return keepCounts(options, [](const std::string&) { return true; });
    }
    const auto leaveOut = [&](std::string_view what) {
        logf("{}: left out {}", ui::SettingsFile, what);
    };
    for (const auto& fault : saved->Faults) leaveOut(fault);
    auto [settings, unfit] = saved->Apply(options.settings, options.set);
    for (const auto& [option, problem] : unfit) leaveOut(Format("{}: {}", option, problem));
    if (settings.Discover && options.apiAddr.empty() && options.uiAddr.empty()) {
        settings.Discover = false;
        leaveOut("discover: it needs -api or -ui");
    }
    options.settings = std::move(settings);
    if (unfit.empty() && saved->Lost.empty()) return;
    keepCounts(options, [&unfit = unfit, &saved](const std::string& option) {
        return unfit.contains(option) || saved->Lost.contains(option);
    });
}

std::string homeFolder() {
    const char* home = std::getenv("HOME");
    return home == nullptr ? "" : home;
}

std::string defaultDir() { return files::Join(homeFolder(), ".tarnwel-server"); }

Result<std::string> groupDir(const std::string& group) {
    if (group.empty() || group == "." || group == ".." ||
        group.find_first_of("/\\") != std::string::npos) {
        return Error("bad -group " + Quote(group));
    }
    const auto home = homeFolder();
    if (home.empty()) return Error("-group: can't find the home folder: HOME is not set");
    return files::Join(home, "Library/Group Containers/" + group + "/helper");
}

}  // namespace tarnwel
