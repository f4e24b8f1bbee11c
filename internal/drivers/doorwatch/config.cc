/*
 * Reads the door reminders' settings and describes their file to the web page's editor. Load
 * passes the file's text to Parse, which derives the delay, checks the doors and puts the file's
 * name before an error. The editor's check runs the same Parse, so it refuses exactly the texts
 * that Load would refuse.
 */
#include "internal/drivers/doorwatch/config.h"

#include <set>

#include "base/text.h"
#include "base/time_text.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::doorwatch {

static void Describe(json::Fields& fields, Config& config) {
    fields("delay", config.DelayText);
    fields("doors", config.Doors);
}

namespace {

constexpr auto minDelay = std::chrono::minutes(1);

Result<Config> parse(std::string_view text) {
    TRY(auto config, json::Decode<Config>(text, {.RefuseUnknown = true, .FirstOnly = true}));
    // A missing "delay" leaves the text empty and is reported here, as no duration.
    const auto delay = ParseDuration(config.DelayText);
    if (!delay) return Errorf("delay: {} isn't a duration such as 30m", Quote(config.DelayText));
    config.Delay = *delay;
    if (config.Delay < minDelay) return Error("delay must be at least a minute");

    std::set<std::string_view> seen;
    for (const auto& door : config.Doors) {
        // A name of blanks counts as empty, but names are compared untrimmed and by case. The
        // set's views point into config.Doors, which must not change while they are in use.
        if (Trim(door).empty() || !seen.insert(door).second) {
            return Error("door names must be set and different");
        }
    }
    if (config.Doors.empty()) return Error("no doors");
    return config;
}

Result<void> check(std::string_view text) {
    TRY(Parse(text));
    return {};
}

}  // namespace

Result<Config> Parse(std::string_view text) {
    auto config = parse(text);
    if (!config) return Wrap(FileName, config.error());
    return config;
}

Result<std::optional<Config>> Load(const std::string& path) {
    const auto text = files::Read(path);
    // Only a missing file means "not configured"; other read errors go to the caller.
    if (!text && Is(text.error(), system::ErrNotFound)) return std::optional<Config>();
    if (!text) return text.error();
    TRY(auto config, Parse(AsText(*text)));
    return std::optional(std::move(config));
}

cards::ConfigFile File() {
    const cards::Field delay = {
        .Key = "delay",
        .Label = "Reminder after",
        .Help = "How long a door stays open before its reminder, such as 30m. At least a minute.",
        .Kind = cards::Kind::Duration,
    };
    const cards::Field doors = {
        .Key = "doors",
        .Label = "Doors",
        .Help =
            "One per line. \"Garage\" makes Garage Timer and Garage Left Open in Home, keyed on "
            "the "
            "name: renaming a paired door makes new accessories.",
        .Kind = cards::Kind::Lines,
    };
    return {
        .Name = std::string(FileName),
        .Title = "Door reminders",
        .About =
            "A Timer, Left Open and Ready accessory for each door; Home's automations start the "
            "timers and send the reminders.",
        .Check = check,
        .Form = cards::Form{.Fields = {delay, doors}},
    };
}

}  // namespace tarnwel::doorwatch
