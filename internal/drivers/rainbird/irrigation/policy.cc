/*
 * Reads the irrigation policy from its JSON file, checks it and binds it to one controller. Load
 * takes the path at startup: read, decode strictly, validate, choose the serial, then the time
 * zone and the backup path. File describes the same file for editing, with a form and a check that
 * shares the decoding and validation but knows no controllers. The key names tie these together:
 * Describe, the form and the error texts must use the same ones.
 */
#include "internal/drivers/rainbird/irrigation/policy.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "platform/files/files.h"
#include "platform/json/record.h"
#include "platform/system/error.h"

namespace tarnwel::irrigation {

// Maps the JSON keys to the members. Decoding is strict, so a misspelt key such as "dryrun" is
// refused instead of leaving the dry run off unnoticed.
void Describe(json::Fields& fields, Policy& policy) {
    fields("serial", policy.Serial, json::OmitEmpty);
    fields("timezone", policy.TimeZone, json::OmitEmpty);
    fields("dry_run", policy.DryRun, json::OmitEmpty);
    fields("extra_shoulder_day", policy.ExtraShoulderDay);
    fields("latitude", policy.Latitude);
    fields("longitude", policy.Longitude);
    fields("rain_mm", policy.RainMM);
    fields("rain_probability", policy.RainProbability);
    fields("baseline_weekly_minutes", policy.BaselineWeeklyMinutes);
    fields("reference_daily_et0_mm", policy.ReferenceDailyET0);
    fields("min_weekly_minutes", policy.MinWeeklyMinutes);
    fields("max_weekly_minutes", policy.MaxWeeklyMinutes);
    fields("start_minute", policy.StartMinute);
    fields("evening_start_minute", policy.EveningStartMinute, json::OmitEmpty);
}

namespace {

// Without a serial in the policy, there must be exactly one controller; with none or several, it's
// an error that gives their number. A serial in the policy must be in the list, even if there's
// only one controller: "B" with only "A" fails.
Result<std::string> chooseSerial(const Policy& policy, const std::vector<std::string>& serials) {
    if (policy.Serial.empty()) {
        if (serials.size() == 1) return serials[0];
        return Errorf("{}: {} Rain Birds; name one with \"serial\"", FileName, serials.size());
    }
    if (std::ranges::find(serials, policy.Serial) != serials.end()) return policy.Serial;
    return Errorf("{}: no Rain Bird {} in accounts.json", FileName, policy.Serial);
}

// Checks what can be judged from the content alone. Whether the serial exists is left to Load.
Result<void> check(std::string_view content) {
    TRY(const auto policy, json::Decode<Policy>(content, json::Strict));
    TRY(policy.Validate());
    // The zone is loaded only to see that its name is known; the result is dropped.
    if (!policy.TimeZone.empty()) TRY(zone::Zone::Load(policy.TimeZone));
    return {};
}

// Each name must be a key from Describe, or strict decoding would refuse what the form writes.
std::vector<cards::Field> formFields() {
    using enum cards::Kind;
    return {
        {"dry_run", "Dry run: log what it would change, change nothing", "", Bool},
        {"serial", "Rain Bird serial", "Empty when there's only one."},
        {"timezone", "Controller's time zone",
         "Such as America/Los_Angeles; empty for the helper's."},
        {"latitude", "Latitude", "", Coordinate},
        {"longitude", "Longitude", "", Coordinate},
        {"rain_mm", "Rain that skips watering (mm)", "", Number},
        {"rain_probability", "Rain chance that counts (%)", "", Number},
        {"baseline_weekly_minutes", "Weekly minutes at the reference ET₀", "", Number},
        {"reference_daily_et0_mm", "Reference daily ET₀ (mm)", "", Number},
        {"min_weekly_minutes", "Fewest weekly minutes", "", Number},
        {"max_weekly_minutes", "Most weekly minutes", "", Number},
        {"start_minute", "Start, minutes after midnight", "", Int},
        {"evening_start_minute", "Evening start, minutes after midnight", "Empty for none.", Int},
        {"extra_shoulder_day", "Extra day in the shoulder months", "", Bool},
    };
}

}  // namespace

Result<void> Policy::Validate() const {
    // The bounds are inclusive. A NaN fails every comparison and so counts as outside.
    const bool inValley =
        Latitude >= 35 && Latitude <= 37 && Longitude >= -116 && Longitude <= -114;
    if (!inValley) {
        return Error(
            "irrigation: the location must be in the Las Vegas valley (the watering days are LVVWD "
            "group F's)");
    }
    // This must come before the upper limits: NaN > 100 is false, so a NaN would pass them.
    for (const double amount : {RainMM, RainProbability, BaselineWeeklyMinutes, ReferenceDailyET0,
                                MinWeeklyMinutes, MaxWeeklyMinutes}) {
        if (std::isfinite(amount) && amount > 0) continue;
        return Error(
            "irrigation: rain_mm, rain_probability, baseline_weekly_minutes, "
            "reference_daily_et0_mm, min_weekly_minutes and max_weekly_minutes must be above 0");
    }
    // The limits themselves are allowed, and the minimum may equal the maximum, which fixes the
    // weekly minutes.
    if (RainProbability > 100 || RainMM > 100 || ReferenceDailyET0 > 20 ||
        MinWeeklyMinutes > MaxWeeklyMinutes || MaxWeeklyMinutes > 180 ||
        !IsMorningStart(StartMinute)) {
        return Error("irrigation: the policy is out of bounds");
    }
    if (!IsEveningStartOrNone(EveningStartMinute)) {
        return Error(
            "irrigation: evening_start_minute must be 1140 to 1260 (19:00 to 21:00), or 0 for "
            "none");
    }
    return {};
}

Result<std::optional<Plan>> Load(const std::string& folder, const std::string& timeZone,
                                 const std::vector<std::string>& serials) {
    const auto content = files::Read(files::Join(folder, FileName));
    // A missing file means that there is no policy, which is a success with an empty optional.
    // This test must precede the next one, which passes on all other read errors.
    if (!content && Is(content.error(), system::ErrNotFound)) return std::optional<Plan>();
    if (!content) return content.error();
    const auto policy = json::Decode<Policy>(AsText(*content), json::Strict);
    if (!policy) return Wrap(FileName, policy.error());
    // These errors already start with "irrigation:", so they aren't wrapped with the file name
    // here.
    TRY(policy->Validate());

    Plan plan{.Policy = *policy};
    TRY(plan.Serial, chooseSerial(*policy, serials));
    // The policy's own zone comes first, then the caller's, then the local one of this machine.
    const auto& zoneName = policy->TimeZone.empty() ? timeZone : policy->TimeZone;
    TRY(plan.Zone, zoneName.empty() ? zone::Zone::Local() : zone::Zone::Load(zoneName));
    // The serial is part of the name, so each controller has its own backup: "A" gives
    // irrigation-A-original.json. It must therefore be chosen before this.
    plan.Backup = files::Join(folder, "irrigation-" + plan.Serial + "-original.json");
    return std::optional(plan);
}

cards::ConfigFile File() {
    return {
        .Name = std::string(FileName),
        .Title = "Irrigation",
        .About =
            "The policy that lets the helper fit a Rain Bird's program A, clock and rain "
            "delay to the weather. Without it, the helper never changes a schedule. Use "
            "\"dry_run\": true to see what it would do first.",
        .Check = [](std::string_view content) -> Result<void> {
            // The errors from check don't all name the file, so it's added here for each of them.
            const auto checked = check(content);
            return checked ? checked : Wrap(FileName, checked.error());
        },
        .Form = cards::Form{.Fields = formFields()},
    };
}

}  // namespace tarnwel::irrigation
