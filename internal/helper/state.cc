/*
 * Binds the helper's records to their JSON keys. The same functions serve decoding and encoding,
 * so a key changed here changes both at once and no longer matches text saved before. State is the
 * root: its maps lead to the record functions above it, while Snapshot wraps a State with counts
 * and live values. The order of the calls is the order of the keys in the output, and OmitEmpty
 * drops a key whose value is zero, false, empty or absent.
 */
#include "internal/helper/state.h"

namespace tarnwel::helper {

void Describe(json::Fields& fields, Timer& timer) {
    // Written even when 0, so a record has at least this key: a timer with only a length of 300
    // becomes {"seconds":300}.
    fields("seconds", timer.Seconds);
    fields("random", timer.Random, json::OmitEmpty);
    fields("repeat", timer.Repeat, json::OmitEmpty);
    fields("label", timer.Label, json::OmitEmpty);
    fields("deadline", timer.Deadline, json::OmitEmpty);
    fields("started", timer.Started, json::OmitEmpty);
    fields("ended", timer.Ended, json::OmitEmpty);
    fields("stopped", timer.Stopped, json::OmitEmpty);
}

void Describe(json::Fields& fields, Alert& alert) {
    fields("message", alert.Message);
    fields("fired", alert.Fired, json::OmitEmpty);
}

void Describe(json::Fields& fields, Dates& dates) {
    fields("from", dates.From);
    fields("until", dates.Until);
    fields("inRange", dates.InRange, json::OmitEmpty);
    fields("since", dates.Since, json::OmitEmpty);
}

void Describe(json::Fields& fields, Number& number) {
    // These four are written even when zero or false. Level and Max have defaults other than 0, so
    // a Max of 0 that was left out would come back as 100.
    fields("level", number.Level);
    fields("on", number.On);
    fields("min", number.Min);
    fields("max", number.Max);
    fields("unit", number.Unit, json::OmitEmpty);
    fields("offAt", number.OffAt, json::OmitEmpty);
    fields("fadeEnd", number.FadeEnd, json::OmitEmpty);
    fields("fadeTo", number.FadeTo, json::OmitEmpty);
    fields("fadeSeconds", number.FadeSeconds, json::OmitEmpty);
}

void Describe(json::Fields& fields, Mode& mode) {
    fields("current", mode.Current);
    fields("names", mode.Names, json::OmitEmpty);
    fields("offAt", mode.OffAt, json::OmitEmpty);
}

void Describe(json::Fields& fields, Counter& counter) {
    fields("target", counter.Target);
    // 0 is a real choice here, a press that counts until a reset. Left out, it would be read back
    // as the default of 600.
    fields("window", counter.Window);
}

void Describe(json::Fields& fields, Hook& hook) {
    fields("token", hook.Token);
    fields("called", hook.Called, json::OmitEmpty);
}

void Describe(json::Fields& fields, Weather& weather) {
    fields("latitude", weather.Latitude);
    fields("longitude", weather.Longitude);
    fields("set", weather.Set, json::OmitEmpty);
    fields("rainHours", weather.RainHours, json::OmitEmpty);
    fields("frost", weather.Frost, json::OmitEmpty);
}

void Describe(json::Fields& fields, Outlook& outlook) {
    fields("rainSoon", outlook.RainSoon);
    fields("frost", outlook.Frost);
}

void Describe(json::Fields& fields, Compare& compare) {
    // All fields may be left out, so an untouched comparison is written as {} and its number still
    // keeps its place in the map.
    fields("a", compare.A, json::OmitEmpty);
    fields("b", compare.B, json::OmitEmpty);
    fields("op", compare.Op, json::OmitEmpty);
    fields("offset", compare.Offset, json::OmitEmpty);
    fields("margin", compare.Margin, json::OmitEmpty);
    fields("holds", compare.Holds, json::OmitEmpty);
}

void Describe(json::Fields& fields, Sensor& sensor) {
    fields("sources", sensor.Sources, json::OmitEmpty);
    fields("function", sensor.Function, json::OmitEmpty);
    fields("threshold", sensor.Threshold, json::OmitEmpty);
    fields("minutes", sensor.Minutes, json::OmitEmpty);
    fields("yes", sensor.Yes, json::OmitEmpty);
    fields("on", sensor.On, json::OmitEmpty);
    fields("day", sensor.Day, json::OmitEmpty);
}

void Describe(json::Fields& fields, State& state) {
    // The first three maps are written even when empty, so a new state reads
    // {"timers":{},"alerts":{},"dates":{}}. The later ones appear only once they hold something.
    fields("timers", state.Timers);
    fields("alerts", state.Alerts);
    fields("dates", state.Dates);
    fields("numbers", state.Numbers, json::OmitEmpty);
    fields("modes", state.Modes, json::OmitEmpty);
    fields("counters", state.Counters, json::OmitEmpty);
    fields("hooks", state.Hooks, json::OmitEmpty);
    fields("weather", state.Weather, json::OmitEmpty);
    fields("outlook", state.Outlook, json::OmitEmpty);
    fields("compares", state.Compares, json::OmitEmpty);
    fields("sensors", state.Sensors, json::OmitEmpty);
}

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

void Describe(json::Fields& fields, Running& running) {
    // Due isn't written, because a monotonic time means nothing to a reader outside this run of
    // the system.
    fields("timer", running.Timer);
    fields("label", running.Label, json::OmitEmpty);
    fields("seconds", running.Seconds);
    fields("left", running.Left);
    fields("deadline", running.Deadline);
}

void Describe(json::Fields& fields, Snapshot& snapshot) {
    // Nothing is filtered here. Whoever fills the snapshot has to leave tokens and the location
    // out of its State.
    fields.Embed(snapshot.State);
    fields("counts", snapshot.Counts);
    fields("running", snapshot.Running);
    fields("showing", snapshot.Showing);
    fields("inRange", snapshot.InRange);
}

}  // namespace tarnwel::helper
