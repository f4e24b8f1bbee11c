/*
 * Lists the fields of the helper's public state for JSON, with a key for each. A snapshot embeds
 * the saved state and adds the counts and what is going on at the moment.
 */
#include "internal/helper/snapshot.h"

namespace tarnwel::helper {

void Describe(json::Fields& fields, Counts& counts) {
    fields("Timers", counts.Timers);
    fields("Alerts", counts.Alerts);
    fields("Dates", counts.Dates);
    fields("Numbers", counts.Numbers);
    fields("Modes", counts.Modes);
    fields("Counters", counts.Counters);
    fields("Started", counts.Started);
    fields("Hooks", counts.Hooks);
    fields("Weather", counts.Weather);
    fields("Compares", counts.Compares);
    fields("Sensors", counts.Sensors);
}

// Due isn't written: a monotonic time means nothing to a reader outside this process.
void Describe(json::Fields& fields, Running& running) {
    fields("timer", running.Timer);
    fields("label", running.Label, json::OmitEmpty);
    fields("seconds", running.Seconds);
    fields("left", running.Left);
    fields("deadline", running.Deadline);
}

void Describe(json::Fields& fields, Snapshot& snapshot) {
    fields.Embed(snapshot.State);
    fields("counts", snapshot.Counts);
    fields("running", snapshot.Running);
    fields("showing", snapshot.Showing);
    fields("inRange", snapshot.InRange);
}

}  // namespace tarnwel::helper
