/*
 * Turns the camera's XML documents into a list of settings, and holds for each setting the
 * functions that read its value and patch a new one into its document. A table row joins a
 * setting's form, its document, an `accessor` and optional functions that fit it to the camera. To
 * list the settings, settingsFrom reads each row's value, drops what the camera lacks and adapts a
 * copy of the rest. The write functions don't check the value themselves, so a caller must first
 * compare it with the choices or limits of the listed setting.
 */
#include "internal/drivers/reolink/protocol/setting_table.h"

#include <algorithm>
#include <cstdlib>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;
using maybeText = std::optional<std::string>;

// The bits of "ledCtrl": the abilities of the camera's lights.
namespace led {
constexpr int64_t AllNight = 1 << 4;
constexpr int64_t Scheduled = 1 << 5;
// Works the other way around: if it is set, the choice "1" is taken away.
constexpr int64_t NoMotionMode = 1 << 6;
constexpr int64_t NightBrightness = 1 << 12;
// Only matters together with NoMotionMode. Without that bit, `Adaptive` alone already brings the
// choice "5".
constexpr int64_t AdaptiveOnMotion = 1 << 13;
constexpr int64_t Adaptive = 1 << 14;
}  // namespace led

// The view points into `docs`, so it is valid only while that entry stays unchanged. A document
// that the camera lacks reads as empty text, so callers need no separate check for it.
std::string_view textOf(const documents& docs, const settingDoc& doc) {
    const auto found = docs.find(doc);
    return found != docs.end() ? found->second : std::string_view();
}

// A missing leaf goes to `number` as empty text, so callers have one optional to check for both a
// missing and an unreadable number.
std::optional<int32_t> numberAt(std::string_view document, std::string_view path) {
    return number(xmlGet(document, path).value_or(""));
}

// Values stored in one leaf.

accessor leaf(std::string_view path) {
    // The lambdas copy the view but not its characters, so `path` must be a literal or something
    // else that lives as long as the table.
    return {[=](std::string_view document) { return xmlGet(document, path); },
            [=](std::string_view document, const std::string& value, const localTime&) {
                return xmlSet(document, {{path, value}});
            }};
}

// Reading is lenient: whatever isn't `on` counts as off, so a status light stored as "odd" reads
// as "0". Writing only ever stores `on` or `off`.
accessor onOff(std::string_view path, const char* on = "1", const char* off = "0") {
    return {[=](std::string_view document) -> maybeText {
                const auto stored = xmlGet(document, path);
                // No value, unlike "0", makes settingsFrom leave the setting out.
                if (!stored) return std::nullopt;
                return stored == on ? "1" : "0";
            },
            [=](std::string_view document, const std::string& value, const localTime&) {
                return xmlSet(document, {{path, value == "1" ? on : off}});
            }};
}

// The camera's scale is reversed: its 1 is our `max`.
accessor flipped(std::string_view path, int64_t max) {
    // The same formula serves both directions because it undoes itself: with a `max` of 100, a
    // stored 1 reads as 100, and a new value of 90 is stored as 11, which reads as 100 - 11 + 1 =
    // 90.
    return {
        [=](std::string_view document) -> maybeText {
            const auto stored = numberAt(document, path);
            if (!stored) return std::nullopt;
            return std::to_string(max - *stored + 1);
        },
        [=](std::string_view document, const std::string& value, const localTime&) {
            // The caller has already checked that the value is a number from the setting's Min to
            // its Max, so the 0 is only there to satisfy the optional.
            return xmlSet(document, {{path, std::to_string(max - number(value).value_or(0) + 1)}});
        }};
}

// Values stored in two leaves.

accessor turn() {
    // Static, so that the lambdas can use the paths without capturing them, and after this
    // function has returned.
    static constexpr std::string_view flip = "InputAdvanceCfg/flip";
    static constexpr std::string_view mirror = "InputAdvanceCfg/mirror";
    return {[](std::string_view document) -> maybeText {
                const auto flips = xmlGet(document, flip);
                const auto mirrors = xmlGet(document, mirror);
                // Both leaves are needed, since one alone can't tell "flip" from "upside-down".
                if (!flips || !mirrors) return std::nullopt;
                if (flips == "1") return mirrors == "1" ? "upside-down" : "flip";
                return mirrors == "1" ? "mirror" : "normal";
            },
            [](std::string_view document, const std::string& value, const localTime&) {
                // Half a turn is the same as a flip plus a mirroring, so "upside-down" sets both
                // leaves. Both are written every time, or else going from "mirror" to "flip" would
                // leave the old mirroring on and give "upside-down".
                const bool both = value == "upside-down";
                return xmlSet(document, {{flip, both || value == "flip" ? "1" : "0"},
                                         {mirror, both || value == "mirror" ? "1" : "0"}});
            }};
}

accessor flicker() {
    static constexpr std::string_view mode = "InputAdvanceCfg/PowerLineFrequency/mode";
    static constexpr std::string_view enable = "InputAdvanceCfg/PowerLineFrequency/enable";
    return {[](std::string_view document) -> maybeText {
                const auto frequency = xmlGet(document, mode);
                const auto enabled = xmlGet(document, enable);
                if (!frequency || !enabled) return std::nullopt;
                // The mode counts only while `enable` isn't "0": a stored "60hz" with `enable` at
                // "0" reads as "off".
                return enabled == "0" ? "off" : *frequency;
            },
            [](std::string_view document, const std::string& value, const localTime&) {
                // Leaves the stored frequency as it is, since reading ignores it while `enable` is
                // "0".
                if (value == "off") return xmlSet(document, {{enable, "0"}});
                return xmlSet(document, {{enable, "1"}, {mode, value}});
            }};
}

// Reads one leaf but writes two. If only the mode were written, `enable` would keep the number of
// the previous mode.
accessor spotlight() {
    static constexpr std::string_view mode = "FloodlightTask/alarmMode";
    return {leaf(mode).read,
            [](std::string_view document, const std::string& value, const localTime&) {
                // `enable` gets the mode's own number and not just 1: choosing "6" stores 6 in
                // both leaves.
                return xmlSet(document, {{mode, value}, {"FloodlightTask/enable", value}});
            }};
}

// The lights.

std::optional<int64_t> ledCtrl(const documents& docs) {
    // Empty if the camera has no such document or leaf, which callers must tell apart from a word
    // without any bits.
    return wideNumber(xmlGet(textOf(docs, supportDoc), "Support/item/ledCtrl").value_or(""));
}

// True only if the camera lists image abilities and none of them contains "ledState_rw". A missing
// or unreadable document, or one without entries, proves nothing, so the settings stay.
bool lacksNightLights(const documents& docs) {
    const auto root = xml::Parse(textOf(docs, abilityDoc));
    if (!root) return false;
    const auto entries = root->All("AbilityInfo/image/subModule");
    return !entries.empty() && std::ranges::none_of(entries, [](const xml::Element* entry) {
        return entry->TextOf("abilityValue").find("ledState_rw") != std::string::npos;
    });
}

// The bits decide if there are any, even against the list of abilities. The list is only asked
// when there is no "ledCtrl".
bool lacksNightBrightness(const documents& docs) {
    const auto support = ledCtrl(docs);
    return support ? (*support & led::NightBrightness) == 0 : lacksNightLights(docs);
}

std::string scheduleLabel(std::string_view floodlight) {
    std::vector<int32_t> times;
    for (const auto* name : {"startHour", "startMin", "endHour", "endMin"}) {
        const auto time = numberAt(floodlight, Format("FloodlightTask/schedule/{}", name));
        // One missing number spoils the whole label, so it falls back to words without times.
        if (!time) return "On at set times";
        times.push_back(*time);
    }
    // Pads with zeros: 18, 0, 6 and 5 become "On from 18:00 to 06:05".
    return Format("On from {:02}:{:02} to {:02}:{:02}", times[0], times[1], times[2], times[3]);
}

// Starts from the table's "0" and "1" and follows the bits. 0x4010 is Adaptive and AllNight, which
// gives 0, 1, 2, 6, 5. 0x4060 is Adaptive, NoMotionMode and Scheduled, which gives 0, 3, 6: "1"
// goes, and "5" would need AdaptiveOnMotion as well.
void spotChoices(Setting& setting, const documents& docs) {
    const auto support = ledCtrl(docs);
    // Without the word, only the table's two choices are offered.
    if (!support) return;
    const auto has = [&](int64_t bit) { return (*support & bit) != 0; };
    auto& choices = setting.Choices;
    if (has(led::NoMotionMode))
        std::erase_if(choices, [](const auto& c) { return c.Value == "1"; });
    if (has(led::Scheduled)) choices.push_back({"3", scheduleLabel(textOf(docs, floodlightDoc))});
    if (has(led::AllNight)) choices.push_back({"2", "On all night"});
    if (!has(led::Adaptive)) return;
    choices.push_back({"6", "Adaptive: the camera picks when, and how bright"});
    if (!has(led::NoMotionMode) || has(led::AdaptiveOnMotion)) {
        choices.push_back({"5", "When something moves at night, at an adaptive brightness"});
    }
}

// Takes the camera's own limits only as a pair that makes sense. Otherwise both of the table's
// limits stay, so Min is never above Max. The limits also decide which new values are accepted:
// with 10 to 90, a 9 is refused.
void spotBounds(Setting& setting, const documents& docs) {
    const auto min = numberAt(textOf(docs, floodlightDoc), "FloodlightTask/brightness_min");
    const auto max = numberAt(textOf(docs, floodlightDoc), "FloodlightTask/brightness_max");
    if (!min || !max || *min >= *max) return;
    setting.Min = *min;
    setting.Max = *max;
}

// The streams.

std::string streamTable(const documents& docs, std::string_view stream, std::string_view table) {
    // Parses the document again on each call and returns a copy of the text, as the parsed tree
    // ends with this function.
    const auto root = xml::Parse(textOf(docs, streamsDoc));
    const auto* info = root ? root->Find("StreamInfoList/StreamInfo") : nullptr;
    if (info == nullptr) return "";
    for (const auto* encoding : info->All("encodeTable")) {
        // Tables are found by their type and not by their place, so the camera may list its
        // streams in any order.
        if (encoding->TextOf("type") == stream) return encoding->TextOf(table);
    }
    return "";
}

// Returns a function for a row's `adjust`. It keeps views of the three arguments, so these must be
// literals.
auto streamChoices(std::string_view stream, std::string_view table, std::string_view unit) {
    return [=](Setting& setting, const documents& docs) {
        const auto values = streamTable(docs, stream, table);
        for (const auto piece : Split(values, ',')) {
            const std::string value(Trim(piece));
            // Skips empty pieces: "15, 12,," gives just "15" and "12". If nothing is left, the
            // setting has no choices and settingsFrom drops it.
            if (!value.empty()) setting.Choices.push_back({value, Format("{} {}", value, unit)});
        }
    };
}

auto frameRates(std::string_view stream) {
    return streamChoices(stream, "framerateTable", "frames a second");
}

auto bitRates(std::string_view stream) { return streamChoices(stream, "bitrateTable", "kbit/s"); }

// The clock. A camera's "timeZone" counts seconds WEST of UTC.

Result<std::string> clockXML(std::string_view document, const std::string&, const localTime& now) {
    // Unlike the other settings, the document is built anew and not patched. Only the two formats
    // come from the old one, so that setting the time doesn't change how the camera displays it.
    const auto dateFormat = xmlGet(document, "SystemGeneral/osdFormat");
    const auto timeFormat = xmlGet(document, "SystemGeneral/timeFormat");
    if (!dateFormat || !timeFormat)
        return Error("reolink: the camera didn't say its clock's format");
    // The document holds whole seconds. Adding half a second before the fraction is dropped rounds
    // to the nearest one: 41:59.6 becomes 42:00 and not 41:59.
    const auto rounded = now.wall + 500ms;
    // The time and the offset must come from the same instant, or they could disagree when the
    // zone's offset changes.
    const auto time = now.zone.At(rounded);
    // The offset counts east, so its sign is turned: two hours east of UTC is sent as -7200.
    auto fields = field("timeZone", -now.zone.OffsetAt(rounded).count());
    fields += field("osdFormat", *dateFormat) + field("timeFormat", *timeFormat);
    fields += field("year", time.Year) + field("month", time.Month) + field("day", time.Day);
    fields +=
        field("hour", time.Hour) + field("minute", time.Minute) + field("second", time.Second);
    return body(record("SystemGeneral", fields));
}

// An action has no value of its own. It reads as "0" wherever the camera has a clock, so that a
// request for "1" always differs from the current value.
accessor cameraClock() {
    return {[](std::string_view document) -> maybeText {
                if (!xmlGet(document, "SystemGeneral/timeZone")) return std::nullopt;
                return "0";
            },
            clockXML};
}

// Only fills in the help text. If a part is missing or the month is impossible, the help stays
// empty and the action is still offered.
void clockHelp(Setting& setting, const documents& docs) {
    // Wider than the numbers that were read, so that turning the sign of the lowest 32-bit value
    // can't overflow.
    std::map<std::string_view, int64_t> part;
    for (const auto* name : {"year", "month", "day", "hour", "minute", "second", "timeZone"}) {
        const auto value = numberAt(textOf(docs, clockDoc), Format("SystemGeneral/{}", name));
        if (!value) return;
        part[name] = *value;
    }
    constexpr const char* months[] = {"Jan", "Feb", "Mar", "Apr", "May", "Jun",
                                      "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"};
    // The month picks a name from the array below, so it must be checked first.
    if (part["month"] < 1 || part["month"] > std::ssize(months)) return;
    // A stored 12600 is 210 minutes west, so this is -210 and shows as UTC-03:30. The sign is
    // printed separately from the hours, or else 30 minutes west would lose it, since its hours
    // are 0.
    const int64_t minutesEast = -part["timeZone"] / 60;
    setting.Help =
        Format("The camera's clock says {} {} {:02}:{:02} (UTC{}{:02}:{:02}).",
               months[part["month"] - 1], part["day"], part["hour"], part["minute"],
               minutesEast < 0 ? '-' : '+', std::abs(minutesEast) / 60, std::abs(minutesEast) % 60);
}

// The order of the rows is the order in which settings are listed, and in which changes to the
// same document are applied. For a plain `leaf`, the values of the choices are exactly the texts
// that the camera stores. A Choice without choices here relies on its `adjust` to add them.
std::vector<settingDef> makeTable() {
    using enum cards::Control;
    // The levels differ only in key, label and leaf.
    const auto level = [](const char* key, const char* label, std::string_view path) {
        return settingDef{{key, "Picture", label, "128 is the camera's usual.", Number, 0, 255},
                          imageDoc,
                          leaf(path)};
    };
    // clang-format off
    return {
        {{"turn", "Picture", "Picture turned",
          "For a camera hung upside down, choose Upside down.", Choice, 0, 0,
          {{"normal", "Normal"}, {"upside-down", "Upside down"},
           {"mirror", "Mirrored left to right"}, {"flip", "Flipped top to bottom"}}},
         imageDoc, turn()},
        {{"daynight", "Picture", "Color or black and white",
          "Automatic shows color by day and black and white in the dark.", Choice, 0, 0,
          {{"auto", "Automatic"}, {"color", "Always color"},
           {"blackAndWhite", "Always black and white"}}},
         imageDoc, leaf("InputAdvanceCfg/DayNight/mode")},
        {{"flicker", "Picture", "Stop flicker under lights",
          "The mains frequency where you live: 60 Hz in North America, 50 Hz in most other "
          "places. Only matters indoors.", Choice, 0, 0,
          {{"off", "Off"}, {"60hz", "60 Hz"}, {"50hz", "50 Hz"}}},
         imageDoc, flicker()},
        level("bright", "Brightness", "VideoInput/bright"),
        level("contrast", "Contrast", "VideoInput/contrast"),
        level("saturation", "Color strength", "VideoInput/saturation"),
        level("sharpen", "Sharpness", "VideoInput/sharpen"),
        level("hue", "Hue", "VideoInput/hue"),

        {{"statusled", "Lights", "Status light", "The small light on the camera's front.", Check},
         ledDoc, onOff("LedState/lightState", "open", "close")},
        {{"ir", "Lights", "Night vision lights",
          "The infrared lights that let it see in the dark in black and white.", Choice, 0, 0,
          {{"auto", "Automatic"}, {"close", "Off"}}},
         ledDoc, leaf("LedState/state"), nullptr, lacksNightLights},
        {{"irbright", "Lights", "Night vision brightness", "", Number, 0, 100},
         ledDoc, leaf("LedState/IRLedBrightness"), nullptr, lacksNightBrightness},
        {{"spot", "Lights", "Spotlight",
          "Lights up what moves at night, and shows it in color.", Choice, 0, 0,
          {{"0", "Off"}, {"1", "On at night when something moves"}}},
         floodlightDoc, spotlight(), spotChoices},
        {{"spotbright", "Lights", "Spotlight brightness", "", Number, 1, 100},
         floodlightDoc, leaf("FloodlightTask/brightness_cur"), spotBounds},

        {{"pir", "Motion", "Motion sensor",
          "Off, the camera doesn't notice anyone, so Home gets no motion and records nothing.",
          Check},
         pirDoc, onOff("rfAlarmCfg/enable")},
        {{"pirsens", "Motion", "Motion sensor sensitivity",
          "Higher notices smaller and farther movement, and wakes the camera more often.",
          Number, 1, 100},
         pirDoc, flipped("rfAlarmCfg/sensiValue", 100)},
        {{"pirreduce", "Motion", "Fewer false alarms",
          "Ignores movement the sensor isn't sure of.", Check},
         pirDoc, onOff("rfAlarmCfg/reduceFalseAlarm")},
        {{"track", "Motion", "Follow people", "Turns the camera to keep a person in view.", Check},
         aiDoc, onOff("AiCfg/smartTrack")},
        {{"siren", "Motion", "Siren on motion",
          "Sounds the camera's loud siren whenever it notices motion.", Check},
         sirenDoc, onOff("AudioTask/enable")},

        {{"volume", "Sound", "Speaker volume",
          "For talking through the camera, and its siren.", Number, 0, 100},
         audioDoc, leaf("audioCfg/volume")},

        {{"mainfps", "Video", "Frame rate, sharp picture", "", Choice},
         compressionDoc, leaf("Compression/mainStream/frame"), frameRates("mainStream")},
        {{"mainrate", "Video", "Quality, sharp picture",
          "Higher is clearer but uses more of the battery and the Wi-Fi.", Choice},
         compressionDoc, leaf("Compression/mainStream/bitRate"), bitRates("mainStream")},
        {{"subfps", "Video", "Frame rate, small picture",
          "The small picture is the one Home gets when the sharp one can't be made.", Choice},
         compressionDoc, leaf("Compression/subStream/frame"), frameRates("subStream")},
        {{"subrate", "Video", "Quality, small picture", "", Choice},
         compressionDoc, leaf("Compression/subStream/bitRate"), bitRates("subStream")},

        {{"clock", "Clock", "Set the camera's clock to the helper's", "", Action},
         clockDoc, cameraClock(), clockHelp},
    };
    // clang-format on
}

}  // namespace

// Built once, on the first call, which C++ makes safe for several threads. It doesn't change
// afterwards, so references to its rows stay valid.
const std::vector<settingDef>& settingTable() {
    static const auto table = makeTable();
    return table;
}

std::vector<Setting> settingsFrom(const documents& docs) {
    std::vector<Setting> settings;
    for (const auto& row : settingTable()) {
        const auto value = row.value.read(textOf(docs, row.doc));
        // An empty value means that the document or its leaf is missing. `lacks` covers cameras
        // that store a value for something they don't have.
        if (!value || (row.lacks != nullptr && row.lacks(docs))) continue;
        // A copy, because `adjust` changes it and the table is shared by all cameras.
        Setting setting = row.setting;
        setting.Value = *value;
        // Must come before the checks below, since some rows get all their choices here.
        if (row.adjust) row.adjust(setting, docs);
        if (setting.Kind == cards::Control::Choice) {
            // Checked before the current value is added, or a list that the camera never sent
            // would turn into a single choice.
            if (setting.Choices.empty()) continue;
            // A value that the table doesn't know, such as "starlight" for "daynight", becomes a
            // choice of its own. So the list can show what is set, and the value counts as valid.
            if (std::ranges::count(setting.Choices, *value, &Choice::Value) == 0) {
                setting.Choices.push_back({*value, "As set in the Reolink app"});
            }
        }
        settings.push_back(std::move(setting));
    }
    return settings;
}

}  // namespace tarnwel::reolink::protocol
