#include "internal/ui/settings.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::ui {
namespace {

// Held over each load, change and save of the file.
Mutex changing;

// The file leaves out a number that is 0 by default while it is 0.
bool absentIsZero(const Setting& setting) {
    const auto* const number = std::get_if<Setting::Number>(&setting.Value);
    return number != nullptr && number->Default == 0;
}

Result<Settings> decode(const Bytes& content) {
    const auto object = json::Parse(AsText(content), {.FirstOnly = true});
    if (!object) return Wrap(SettingsFile, object.error());
    if (object->Is() != json::Kind::Object) {
        return Wrap(SettingsFile, Error("not a JSON object"));
    }
    Settings settings;
    std::set<std::string_view> known;
    for (const auto& setting : AllSettings()) {
        known.insert(setting.Key);
        const auto* const member = object->Find(setting.Key);
        if (member == nullptr) continue;
        const auto read = std::visit(
            [&](const auto& value) {
                return member->IsNull() ? Error("null")
                                        : json::Read(*member, settings.Values.*value.Of);
            },
            setting.Value);
        (read ? settings.Saved : settings.Lost).insert(setting.Option);
        if (!read) settings.Faults.push_back(Format("{}: {}", setting.Key, read.error()));
    }
    for (const auto& member : object->Members()) {
        if (known.contains(member.Name)) continue;
        settings.Faults.push_back("unknown setting " + Quote(member.Name));
    }
    return settings;
}

// The running values with what is saved in their place, but for some options.
Values overlay(const Settings& settings, Values running, const std::set<std::string>& without) {
    for (const auto& setting : AllSettings()) {
        const auto* const option = setting.Option;
        if (without.contains(option)) continue;
        if (settings.Saved.contains(option) ||
            (absentIsZero(setting) && !settings.Lost.contains(option))) {
            setting.Copy(settings.Values, running);
        }
    }
    running.Ntfy = Trim(running.Ntfy);
    running.NtfyToken = Trim(running.NtfyToken);
    running.BridgePort = std::max(running.BridgePort, 0);
    if (running.HistoryHours == 0) running.HistoryHours = UsualHistoryHours;
    return running;
}

}  // namespace

Settings::Applied Settings::Apply(const ui::Values& running,
                                  const std::set<std::string>& given) const {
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

Settings Settings::with(const ui::Values& values, const std::vector<std::string>& options) const {
    auto settings = *this;
    for (const auto& setting : AllSettings()) {
        const auto* const option = setting.Option;
        if (std::find(options.begin(), options.end(), option) == options.end()) continue;
        setting.Copy(values, settings.Values);
        settings.Saved.insert(option);
    }
    return settings;
}

Result<Settings> LoadSettings(const std::string& path) {
    const auto content = files::Read(path);
    if (content) return decode(*content);
    if (Is(content.error(), system::ErrNotFound)) return Settings{};
    return content.error();
}

Result<void> SaveSettings(const std::string& path, const Settings& settings) {
    auto object = json::Value::Object();
    for (const auto& setting : AllSettings()) {
        if (!settings.Saved.contains(setting.Option)) continue;
        const auto value =
            std::visit([&](const auto& value) { return json::Value(settings.Values.*value.Of); },
                       setting.Value);
        if (!absentIsZero(setting) || value.Whole() != 0) object.Set(setting.Key, value);
    }
    const auto text = json::Encode(object, json::Indented) + "\n";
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
    for (const auto& [name, of, max] : helper::countOptions()) {
        if (name != option) continue;
        if (settings.Saved.contains(option) && settings.Values.*of >= count) return {};
        settings.Values.*of = count;
        settings.Saved.insert(name);
        return SaveSettings(path, settings);
    }
    return Error("no count " + Quote(option));
}

}  // namespace tarnwel::ui
