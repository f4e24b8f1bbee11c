/*
 * Connects the door reminders to the bridge: it reads their file, builds the accessories and
 * offers a form for editing the file. The start and the form's check share one parse, so a text
 * that passes the check also parses at the start. Without a file the driver starts with no
 * accessories and no health entry.
 */
#include "internal/drivers/doorwatch/driver.h"

#include <set>

#include "base/text.h"
#include "base/time_text.h"
#include "internal/drivers/doorwatch/device.h"
#include "platform/files/files.h"
#include "platform/json/record.h"

namespace tarnwel::doorwatch {

// Delay has no key of its own, as parseFields derives it from DelayText.
static void Describe(json::Fields& fields, Config& config) {
    fields("delay", config.DelayText);
    fields("doors", config.Doors);
}

namespace {

constexpr std::string_view fileName = "doorwatch.json";  // in the bridge folder
constexpr auto minDelay = std::chrono::minutes(1);

Result<Config> parseFields(std::string_view text) {
    // An unknown key is an error, so a misspelt one doesn't go unnoticed. Text after the first
    // JSON value is ignored.
    TRY(auto config, json::Decode<Config>(text, {.RefuseUnknown = true, .FirstOnly = true}));
    const auto delay = ParseDuration(config.DelayText);
    if (!delay) return Errorf("delay: {} isn't a duration such as 30m", Quote(config.DelayText));
    config.Delay = *delay;
    // The limit itself is allowed: 60s passes and 59s doesn't.
    if (config.Delay < minDelay) return Error("delay must be at least a minute");

    std::set<std::string_view> seen;
    for (const auto& door : config.Doors) {
        // The second part of insert's result is false for a name that was seen before. Names must
        // differ because they form the accessories' keys.
        if (Trim(door).empty() || !seen.insert(door).second) {
            return Error("door names must be set and different");
        }
    }
    if (config.Doors.empty()) return Error("no doors");
    return config;
}

Result<Config> parse(std::string_view text) {
    auto config = parseFields(text);
    if (!config) return Wrap(fileName, config.error());
    return config;
}

cards::ConfigFile file() {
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
            "the name: renaming a paired door makes new accessories.",
        .Kind = cards::Kind::Lines,
    };
    return {
        .Name = std::string(fileName),
        .Title = "Door reminders",
        .About =
            "A Timer, Left Open and Ready accessory for each door; Home's automations start the "
            "timers and send the reminders.",
        .Check = [](std::string_view text) -> Result<void> {
            // Only success or the error matters here; the parsed Config is dropped.
            TRY(parse(text));
            return {};
        },
        .Form = cards::Form{.Fields = {delay, doors}},
    };
}

Result<driver::Running> start(const driver::Env& env) {
    driver::Running running;
    const auto text = files::Read(files::Join(env.Dir, fileName));
    // This must come before the next line, which would turn a missing file into a failed start.
    if (!text && Is(text.error(), system::ErrNotFound)) return running;
    const auto config = text ? parse(AsText(*text)) : text.error();
    if (!config) return Error(config.error().Text(), driver::ErrUnreadable);

    TRY(auto reminders, Reminders::New(env.Ctx.Time(), *config, env.IDs, env.Logf));
    // Keep holds the Reminders along with the running driver. The switches' write handlers and the
    // timers point into its doors, so the accessories mustn't be used without it.
    running.Accessories = running.Objects.Keep(std::move(reminders)).Accessories();
    env.Health.Add("doorwatch", "Door reminders", running.Accessories).Ready();
    env.Logf("doorwatch: {} doors, reminders after {}", config->Doors.size(), config->DelayText);
    return running;
}

std::string_view fileOf(std::string_view maker, std::string_view model) {
    // Both must match, as one maker may have other models; otherwise the result is empty.
    return maker == Manufacturer && model == Model ? fileName : "";
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "doorwatch",
        .Brand = "Tarnwel",
        .Start = start,
        .Files = [] { return std::vector{file()}; },
        .FileOf = fileOf,
    };
}

}  // namespace tarnwel::doorwatch
