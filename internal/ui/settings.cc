#include "internal/ui/settings.h"

#include <algorithm>
#include <type_traits>

#include "base/join.h"
#include "base/text.h"
#include "platform/files/files.h"

namespace tarnwel::ui {
namespace {

// Held over each load, change and save of the file.
Mutex changing;

using counts = helper::Counts;

// What the file says of a setting that has its default.
enum class ofDefault { Written, Left };

// Calls `each(option, member of the file, saved, in force, ofDefault)` for every setting.
template <class Each>
void forEach(Each each) {
    constexpr auto written = ofDefault::Written;
    constexpr auto left = ofDefault::Left;
    each("name", "name", &Settings::Name, &Values::Name, written);
    each("tz", "tz", &Settings::TimeZone, &Values::TimeZone, written);
    each("timers", "timers", &Settings::Timers, &counts::Timers, written);
    each("alerts", "alerts", &Settings::Alerts, &counts::Alerts, written);
    each("dates", "dates", &Settings::Dates, &counts::Dates, written);
    each("numbers", "numbers", &Settings::Numbers, &counts::Numbers, left);
    each("modes", "modes", &Settings::Modes, &counts::Modes, left);
    each("counters", "counters", &Settings::Counters, &counts::Counters, left);
    each("started", "started", &Settings::Started, &counts::Started, left);
    each("hooks", "hooks", &Settings::Hooks, &counts::Hooks, left);
    each("weather", "weather", &Settings::Weather, &counts::Weather, left);
    each("compares", "compares", &Settings::Compares, &counts::Compares, left);
    each("sensors", "sensors", &Settings::Sensors, &counts::Sensors, left);
    each("ntfy", "ntfy", &Settings::Ntfy, &Values::Ntfy, written);
    each("ntfy-token-file", "ntfy_token", &Settings::NtfyToken, &Values::NtfyToken, written);
    each("bridge", "bridge", &Settings::Bridge, &Values::Bridge, written);
    each("bridge-port", "bridge_port", &Settings::BridgePort, &Values::BridgePort, written);
    each("discover", "discover", &Settings::Discover, &Values::Discover, written);
    each("camera-picture", "camera_picture_minutes", &Settings::CameraPicture,
         &Values::CameraPicture, written);
    each("check-updates", "check_updates", &Settings::CheckUpdates, &Values::CheckUpdates, written);
    each("history-hours", "history_hours", &Settings::HistoryHours, &Values::HistoryHours, written);
}

// The saved count of this option; nullptr when it counts no accessories.
std::optional<int>* countOf(Settings& settings, std::string_view option) {
    std::optional<int>* found = nullptr;
    forEach([&](std::string_view name, const char*, auto saved, auto value, ofDefault) {
        if constexpr (std::is_same_v<decltype(value), int counts::*>) {
            if (name == option) found = &(settings.*saved);
        }
    });
    return found;
}

Result<Settings> decode(const Bytes& content) {
    const auto object = json::Parse(AsText(content), {.FirstOnly = true});
    if (!object) return Wrap(SettingsFile, object.error());
    if (object->Is() != json::Kind::Object) {
        return Wrap(SettingsFile, Error("not a JSON object"));
    }
    Settings settings;
    std::set<std::string_view> known;
    forEach([&](const char* option, const char* name, auto saved, auto, ofDefault) {
        known.insert(name);
        const auto* const member = object->Find(name);
        if (member == nullptr) return;
        const auto read = member->IsNull() ? Error("null") : json::Read(*member, settings.*saved);
        if (read) return;
        (settings.*saved).reset();
        settings.Faults.push_back(Format("{}: {}", name, read.error()));
        settings.Lost.insert(option);
    });
    for (const auto& member : object->Members()) {
        if (known.contains(member.Name)) continue;
        settings.Faults.push_back("unknown setting " + Quote(member.Name));
    }
    return settings;
}

// The running values with what is saved in their place, but for some options.
Values overlay(const Settings& settings, Values running, const std::set<std::string>& without) {
    forEach([&](const char* option, const char*, auto saved, auto value, ofDefault rule) {
        if (without.contains(option)) return;
        if (settings.*saved) {
            running.*value = *(settings.*saved);
        } else if (rule == ofDefault::Left && !settings.Lost.contains(option)) {
            running.*value = {};
        }
    });
    running.Ntfy = Trim(running.Ntfy);
    running.NtfyToken = Trim(running.NtfyToken);
    running.BridgePort = std::max(running.BridgePort, 0);
    if (running.HistoryHours == 0) running.HistoryHours = UsualHistoryHours;
    return running;
}

}  // namespace

void Describe(json::Fields& fields, Settings& settings) {
    forEach([&](const char*, const char* name, auto saved, auto, ofDefault) {
        fields(name, settings.*saved, json::OmitEmpty);
    });
}

Settings::Applied Settings::Apply(const Values& running, const std::set<std::string>& given) const {
    Applied next{.Values = overlay(*this, running, given)};
    auto without = given;
    for (const auto& [option, problem] : next.Values.Check()) {
        if (without.insert(option).second) next.LeftOut[option] = problem;
    }
    if (next.LeftOut.empty()) return next;
    // Leaving one out can make another unfit: a token needs its topic.
    auto rest = Apply(running, without);
    rest.LeftOut.merge(next.LeftOut);
    return rest;
}

Settings Settings::with(const Values& values, const std::vector<std::string>& options) const {
    auto settings = *this;
    forEach([&](const char* option, const char*, auto saved, auto value, ofDefault rule) {
        if (std::find(options.begin(), options.end(), option) == options.end()) return;
        const auto& now = values.*value;
        settings.*saved = now;
        if (rule == ofDefault::Left && now == std::decay_t<decltype(now)>{}) {
            (settings.*saved).reset();
        }
    });
    return settings;
}

Result<Settings> LoadSettings(const std::string& path) {
    const auto content = files::Read(path);
    if (content) return decode(*content);
    if (Is(content.error(), system::ErrNotFound)) return Settings{};
    return content.error();
}

Result<void> SaveSettings(const std::string& path, const Settings& settings) {
    const auto text = json::Encode(settings, json::Indented) + "\n";
    return files::Write(path, AsBytes(text), files::Rights::Private);
}

Result<std::vector<std::string>> SaveValues(const std::string& stateFolder, const Values& values,
                                            const std::vector<std::string>& options,
                                            const Logf& logf) {
    const auto path = files::Join(stateFolder, SettingsFile);
    const MutexLock lock(changing);
    const auto content = files::Read(path);
    if (!content && !Is(content.error(), system::ErrNotFound)) return content.error();
    auto decoded = content ? decode(*content) : Settings{};
    auto saved = decoded.value_or(Settings{});
    if (!decoded) saved.Faults = {decoded.error().Text()};
    if (!saved.Faults.empty()) {
        // A copy: should the new settings not be written, those that are legible still count.
        if (content) TRY(files::Write(path + ".bad", *content));
        logf("{}: {}; kept as {}.bad", SettingsFile, JoinTexts(saved.Faults, ", "), SettingsFile);
    }
    // Homes forget the accessories that they find missing.
    auto written = options;
    for (const auto& count : helper::countOptions()) {
        if (!decoded || saved.Lost.contains(count.Name)) written.emplace_back(count.Name);
    }
    TRY(SaveSettings(path, saved.with(values, written)));
    return saved.Faults;
}

Result<void> SaveCount(const std::string& stateFolder, std::string_view option, int count) {
    const auto path = files::Join(stateFolder, SettingsFile);
    const MutexLock lock(changing);
    TRY(auto settings, LoadSettings(path));
    if (!settings.Faults.empty()) return Wrap(SettingsFile, Error(settings.Faults[0]));
    auto* const saved = countOf(settings, option);
    if (saved == nullptr) return Error("no count " + Quote(option));
    if (saved->value_or(-1) >= count) return {};
    *saved = count;
    return SaveSettings(path, settings);
}

}  // namespace tarnwel::ui
