/*
 * Describes the helper's settings in one table and derives defaults, checks, loading and saving
 * from it. Each entry ties an option name and a JSON key to a field of Values through a member
 * pointer, so the other functions are loops over AllSettings. decode sorts the file's members into
 * saved, lost and faulty ones. Apply then lays the saved values over the running ones and leaves
 * out those that don't fit. SaveValues and SaveCount read, change and write the file under one
 * mutex, so that neither undoes the other's change.
 */
#include "internal/ui/settings.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "internal/update/site.h"
#include "platform/files/files.h"
#include "platform/http/url.h"
#include "platform/json/record.h"
#include "platform/zone/zone.h"

namespace tarnwel::ui {
namespace {

using Text = Setting::Text;
using Number = Setting::Number;
using Box = Setting::Box;

constexpr const char* devices = "HomeKit bridge and discovery";

// size() counts bytes, while the form's maxlength counts characters. A name of 20 "é" passes the
// form but has 40 bytes in UTF-8 and is refused here.
bool isName(const std::string& text) { return !text.empty() && text.size() <= 32; }

bool isZone(const std::string& text) { return text.empty() || zone::Zone::Load(text); }

// Empty is allowed and means off. Otherwise the path must hold something besides slashes, and the
// query doesn't count: "/?up=1" leaves "/" and fails, "/alerts?up=1" leaves "/alerts" and passes.
// Without a "?", find returns npos and substr keeps the whole target.
bool isTopic(const std::string& text) {
    if (text.empty()) return true;
    const auto url = http::ParseUrl(text);
    if (!url) return false;
    const auto path = url->Target.substr(0, url->Target.find('?'));
    return path.find_first_not_of('/') != std::string::npos;
}

// Empty passes here. Whether a token has its topic is left to Values::Check, since this sees one
// field alone. overlay trims the token before Apply checks it, so a line break at its end does no
// harm there.
bool isToken(const std::string& text) {
    return text.size() <= 512 && text.find_first_of("\r\n") == std::string::npos;
}

std::string aboutUpdates(const update::Site& site) {
    if (!site.IsSet()) {
        return "look for a newer version once a day, for the web page (this program knows no "
               "release site, so it never does)";
    }
    return "look on " + site.Host() +
           " for a newer version once a day, for the web page (not with -group: the app updates "
           "its helper)";
}

// A number of accessories that there are only on demand.
Setting more(int helper::Counts::*of, const char* help, const char* label, const char* hint) {
    // The limit comes from the helper's own table of counts, so the form, the messages and Fits
    // all follow a change there.
    const auto& option = helper::countOption::Of(of);
    return {.Option = option.Name,
            .Key = option.Name,
            .Value = Number{of, 0, 0, option.Max},
            .Help = help,
            .Problem = Format("0 to {}.", option.Max),
            .Refusal = Format("-{} is 0 to {}", option.Name, option.Max),
            .Group = "Modes, numbers and more",
            .Label = label,
            .Hint = hint};
}

// One of those that every helper has.
Setting core(int helper::Counts::*of, int preset, const char* help, const char* label,
             const char* hint) {
    auto setting = more(of, help, label, hint);
    auto& number = std::get<Number>(setting.Value);
    // A default other than 0 makes absentIsZero false, so a saved 0 is written to the file for
    // these and not left out.
    number.Default = preset;
    // One text speaks for three options but takes its limit from this one, so it holds as long as
    // all three have the same maximum.
    setting.Refusal = Format("-timers, -alerts and -dates are 0 to {}", number.Max);
    setting.Group = "Timers, alerts and date ranges";
    return setting;
}

// Held over each load, change and save of the file.
Mutex changing;

// The file leaves out a number that is 0 by default while it is 0.
bool absentIsZero(const Setting& setting) {
    const auto* const number = std::get_if<Setting::Number>(&setting.Value);
    return number != nullptr && number->Default == 0;
}

// Fails as a whole when the content isn't a JSON object. One bad member costs just that setting,
// which goes to Lost with a line in Faults. A setting that the file doesn't mention is in neither
// Saved nor Lost. Ranges aren't checked here: a number that is too large still counts as saved,
// and Apply leaves it out later.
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
        // The visit gives json::Read a field of the setting's own type: a string, an int or a
        // bool. Null is refused by hand, so {"name": null} puts the name in Lost and "name: null"
        // in Faults.
        const auto read = std::visit(
            [&](const auto& value) {
                return member->IsNull() ? Error("null")
                                        : json::Read(*member, settings.Values.*value.Of);
            },
            setting.Value);
        (read ? settings.Saved : settings.Lost).insert(setting.Option);
        if (!read) settings.Faults.push_back(Format("{}: {}", setting.Key, read.error()));
    }
    // SaveSettings writes known settings alone and would drop these members. As faults, they make
    // SaveValues keep a copy of the file first and make SaveCount refuse.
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
        // For a count that is 0 by default, absence is itself a value. With 2 running modes and
        // none in the file, the result is 0. If the file has modes that can't be read, they are in
        // Lost, and the running 2 stays.
        if (settings.Saved.contains(option) ||
            (absentIsZero(setting) && !settings.Lost.contains(option))) {
            setting.Copy(settings.Values, running);
        }
    }
    // These repairs also reach options in `without`, and they come before Check. A port of -1
    // becomes 0 and passes, and 0 hours become the usual number. Negative hours are left for Check
    // to refuse.
    running.Ntfy = Trim(running.Ntfy);
    running.NtfyToken = Trim(running.NtfyToken);
    running.BridgePort = std::max(running.BridgePort, 0);
    if (running.HistoryHours == 0) running.HistoryHours = UsualHistoryHours;
    return running;
}

}  // namespace

// Built once, at the first call, and kept until the program ends, so pointers and views into it
// stay valid. Option is the name used in Saved, Lost and LeftOut, and Key is the one in the file;
// they can differ, as in "camera-picture" and "camera_picture_minutes". Renaming a key turns the
// member in existing files into an unknown setting, and its value no longer counts.
const std::vector<Setting>& AllSettings() {
    static const std::vector<Setting> all{
        {.Option = "name",
         .Key = "name",
         .Value = Text{&Values::Name, "Tarnwel Helper", isName, R"(required maxlength="32")"},
         .Help = "the bridge's name, up to 32 bytes",
         .Problem = "The name is 1 to 32 bytes.",
         .Refusal = "the name must be 1 to 32 bytes",
         .Group = "The helper",
         .Label = "Name in Home",
         .First = true},
        {.Option = "tz",
         .Key = "tz",
         .Value = Text{&Values::TimeZone, "", isZone, R"(spellcheck="false")", zone::Names},
         .Help = "time zone for date ranges, such as America/Los_Angeles (default: the system's)",
         .Problem = "Not a time zone this computer knows, such as America/Los_Angeles.",
         .Refusal = "-tz: unknown time zone {tz}",
         .Group = "The helper",
         .Label = "Time zone",
         .Hint = "Date ranges begin and end by its clock.",
         .First = true},
        core(&Values::Timers, 16, "timer accessories (one per wait in a rule)", "Timers",
             "One for each wait in a rule."),
        core(&Values::Alerts, 8, "alert accessories (one per notification in a rule)", "Alerts",
             "One for each message."),
        core(&Values::Dates, 4, "date-range accessories (one per date condition)", "Date ranges",
             "For “only in December”."),
        more(&Values::Modes, "house modes, each with up to 8 states", "House modes",
             "Each has up to 8 states, such as Home, Away and Night."),
        more(&Values::Numbers, "numbers someone sets, shown in Home as a light's brightness",
             "Numbers",
             "A number you set, such as a target temperature; Home shows it as a light's "
             "brightness."),
        more(&Values::Counters, "counters, for \"the 3rd time within 10 minutes\"", "Counters",
             "For “the 3rd time within 10 minutes”."),
        more(&Values::Started,
             "1: a button pressed a minute after the helper starts (the power came back)",
             "Power back", "1 adds a button pressed a minute after the helper starts."),
        more(&Values::Hooks,
             "web addresses, each a button pressed by POST /hook/<token> on the web page's port "
             "(needs -ui)",
             "Web addresses", "Each is a button that anything on the home network can press."),
        more(&Values::Weather,
             "1: the outside temperature, \"rain soon\" and \"frost tonight\" from Open-Meteo, for "
             "the location the app sets",
             "Weather",
             "1 adds the outside temperature, “rain soon” and “frost tonight”. The app sets where "
             "you live."),
        more(&Values::Compares, "comparisons, for \"warmer inside than outside\"", "Comparisons",
             "For “warmer inside than outside”."),
        more(&Values::Sensors, "made-up sensors: an average, a rate, time on today and more",
             "Made-up sensors",
             "Such as the average of three rooms, or how long the heater has run today."),
        {.Option = "ntfy",
         .Key = "ntfy",
         .Value = Text{&Values::Ntfy, "", isTopic},
         .Help = "ntfy topic URL that alerts' messages are also posted to (default: off)",
         .Problem = "A topic URL such as https://ntfy.sh/your-topic."},
        {.Option = "ntfy-token-file",
         .Key = "ntfy_token",
         .Value = Text{&Values::NtfyToken, "", isToken},
         .Problem = "Not a token."},
        {.Option = "bridge",
         .Key = "bridge",
         .Value = Box{&Values::Bridge, false},
         .Help = "also run the HomeKit bridge for the devices in bridge/accounts.json "
                 "(tarnwel-server {first commands})",
         .Group = devices,
         .Label = "Run the HomeKit bridge",
         .Hint = "It brings devices into Home that can’t get there by themselves.",
         .First = true},
        {.Option = "discover",
         .Key = "discover",
         .Value = Box{&Values::Discover, false},
         .Help = "list the devices on the network at start and every 6 hours, for the web page and "
                 "GET /v1/discovered",
         .Group = devices,
         .Label = "Look for devices at the start and every 6 hours"},
        {.Option = "bridge-port",
         .Key = "bridge_port",
         .Value = Number{&Values::BridgePort, 51826, 0, 65535},
         .Help = "with -bridge: the HomeKit bridge's TCP port",
         .Problem = "0 to 65535; 0 picks a free port at each start, which Home doesn't like.",
         .Refusal = "bad -bridge-port",
         .Group = devices,
         .Label = "Bridge TCP port"},
        {.Option = "camera-picture",
         .Key = "camera_picture_minutes",
         .Value = Number{&Values::CameraPicture, 5, 0, 60},
         .Help = "with -bridge: minutes a {battery camera}'s picture in Home is kept before the "
                 "camera is woken for a new one (at night that turns on a camera's spotlight); 0 "
                 "wakes it every 10 seconds while Home looks",
         .Problem = "0 to 60 minutes.",
         .Refusal = "-camera-picture is 0 to 60 minutes",
         .Group = devices,
         .Label = "Minutes to keep a battery camera’s picture",
         .Hint = "Then the camera is woken for a new one."},
        {.Option = "history-hours",
         .Key = "history_hours",
         .Value = Number{&Values::HistoryHours, UsualHistoryHours, 1, MaxHistoryHours},
         .Help = Format("hours of the web page's graphs (dashboard and Home tab) to keep, across "
                        "restarts too, 1 to {}",
                        MaxHistoryHours),
         .Problem = Format("1 to {} hours (a week).", MaxHistoryHours),
         .Refusal = Format("-history-hours is 1 to {}", MaxHistoryHours),
         .Group = "Graphs",
         .Label = "Hours to keep",
         .Hint = "Up to 168, a week."},
        {.Option = "check-updates",
         .Key = "check_updates",
         .Value = Box{&Values::CheckUpdates, true},
         .Help = aboutUpdates(update::OwnSite()),
         .Group = "Updates",
         .Label = "Look for a newer version once a day",
         .NeedsUpdater = true},
    };
    return all;
}

// Both limits are included: port 65535 fits and 65536 doesn't. A Box is neither Text nor Number,
// so it falls through to the null check and fits.
bool Setting::Fits(const Values& values) const {
    if (const auto* const text = std::get_if<Text>(&Value)) return text->Allows(values.*text->Of);
    const auto* const number = std::get_if<Number>(&Value);
    return number == nullptr ||
           (values.*number->Of >= number->Min && values.*number->Of <= number->Max);
}

void Setting::Copy(const Values& from, Values& to) const {
    std::visit([&](const auto& value) { to.*value.Of = from.*value.Of; }, Value);
}

Values DefaultValues() {
    Values values;
    for (const auto& setting : AllSettings()) {
        std::visit([&](const auto& value) { values.*value.Of = value.Default; }, setting.Value);
    }
    return values;
}

Problems Values::Check() const {
    Problems problems;
    for (const auto& setting : AllSettings()) {
        if (!setting.Fits(*this)) problems[setting.Option] = setting.Problem;
    }
    // This rule spans two fields, so no single Setting can hold it. try_emplace keeps a problem
    // that is already there: a token of 600 bytes without a topic is still reported as "Not a
    // token."
    if (!NtfyToken.empty() && Ntfy.empty()) {
        problems.try_emplace("ntfy-token-file", "A token needs a topic URL.");
    }
    return problems;
}

// Also bounds values that never went through Check: anything below 1 gives the usual hours,
// anything above the maximum gives the maximum.
Duration Values::History() const {
    return std::chrono::hours(HistoryHours < 1 ? UsualHistoryHours
                                               : std::min(HistoryHours, MaxHistoryHours));
}

// Options in `given` keep their running values. When a saved value doesn't fit, the overlay starts
// again from `running` without it. Say the file has a malformed topic and a token, and nothing is
// running for either. The first round leaves out the topic, the second finds a token without a
// topic and leaves that out too, and the third has no problem. LeftOut then names both.
Settings::Applied Settings::Apply(const ui::Values& running,
                                  const std::set<std::string>& given) const {
    Applied next{.Values = overlay(*this, running, given)};
    auto without = given;
    for (const auto& [option, problem] : next.Values.Check()) {
        // insert reports false for an option that is already excluded. Its unfit value comes from
        // `running`, so another round couldn't change it. Each further round thus excludes at
        // least one more option, which is why the recursion ends.
        if (without.insert(option).second) next.LeftOut[option] = problem;
    }
    if (next.LeftOut.empty()) return next;
    // Leaving one out can make another unfit: a token needs its topic.
    auto rest = Apply(running, without);
    // The two maps can't share an option, since whatever this round left out was already in
    // `without` for the next.
    rest.LeftOut.merge(next.LeftOut);
    return rest;
}

// Returns a changed copy. Fields of `values` that `options` doesn't name are ignored, and nothing
// is checked, so the caller must have done that.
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

// A missing file means that nothing has been saved yet. Other read errors are passed on, so that a
// file that exists isn't taken for an empty one. Neither this nor SaveSettings locks `changing`,
// as SaveCount calls both while holding it.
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
        // Leaving out the 0 loses nothing, because overlay reads the absence as 0. Whole is
        // reached for numbers alone, as absentIsZero is false for text and boxes.
        if (!absentIsZero(setting) || value.Whole() != 0) object.Set(setting.Key, value);
    }
    const auto text = json::Encode(object, json::Indented) + "\n";
    // The file may hold the ntfy token, hence the private rights.
    return files::Write(path, AsBytes(text), files::Rights::Private);
}

Result<std::vector<std::string>> SaveValues(const std::string& stateFolder, const Values& values,
                                            const std::vector<std::string>& options,
                                            const Logf& logf) {
    const auto path = files::Join(stateFolder, SettingsFile);
    const MutexLock lock(changing);
    // Read here and not through LoadSettings, because the raw bytes are needed for the copy. An
    // error other than "not found" returns before anything is written.
    const auto content = files::Read(path);
    if (!content && !Is(content.error(), system::ErrNotFound)) return content.error();
    auto decoded = content ? decode(*content) : Settings{};
    auto saved = decoded.value_or(Settings{});
    if (!decoded) saved.Faults = {decoded.error().Text()};
    // The new file will lack whatever couldn't be read, so the old content is put aside first. If
    // that fails, TRY returns and the settings file stays as it was.
    if (!saved.Faults.empty()) {
        // A copy: should the new settings not be written, those that are legible still count.
        if (content) TRY(files::Write(path + ".bad", *content));
        logf("{}: {}; kept as {}.bad", SettingsFile, JoinTexts(saved.Faults, ", "), SettingsFile);
    }
    // Homes forget the accessories that they find missing.
    auto written = options;
    // A count that couldn't be read would be missing from the new file, and those with a default
    // of 0 would then drop to 0. So its current value is written even if the caller didn't list
    // it. If there was no file, `decoded` holds empty settings and nothing is added.
    for (const auto& count : helper::countOptions()) {
        if (!decoded || saved.Lost.contains(count.Name)) written.emplace_back(count.Name);
    }
    TRY(SaveSettings(path, saved.with(values, written)));
    // These faults are those of the old file. The new one has been written by now, so they are
    // news for the caller and not a failure.
    return saved.Faults;
}

Result<void> SaveCount(const std::string& stateFolder, std::string_view option, int count) {
    const auto path = files::Join(stateFolder, SettingsFile);
    const MutexLock lock(changing);
    TRY(auto settings, LoadSettings(path));
    // Unlike SaveValues, this makes no copy, so it refuses to rewrite a file whose faulty members
    // would be lost.
    if (!settings.Faults.empty()) return Wrap(SettingsFile, Error(settings.Faults[0]));
    for (const auto& [name, of, max] : helper::countOptions()) {
        if (name != option) continue;
        // A saved count is raised but never lowered: with 5 saved, 3 changes nothing and 7 is
        // written. A count that isn't saved yet is written whatever the field holds.
        if (settings.Saved.contains(option) && settings.Values.*of >= count) return {};
        settings.Values.*of = count;
        settings.Saved.insert(name);
        return SaveSettings(path, settings);
    }
    return Error("no count " + Quote(option));
}

}  // namespace tarnwel::ui
