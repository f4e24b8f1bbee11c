/*
 * Keeps whole numbers that are set through dimmable lights, whose level is mapped onto the range
 * from Min to Max. Callbacks of the clusters lead to turned and dimmed, and written settings to
 * apply; all of them go through store, which saves a record only if it differs. The record also
 * holds the end of a running fade and the time to switch off, so that Add can resume both after a
 * restart.
 */
#include "internal/helper/numbers.h"

#include <algorithm>
#include <cmath>

namespace tarnwel::helper {
namespace {

constexpr int64_t max = 1'000'000;

enum Attribute : uint32_t { Min = 0x08, Max, Unit, Value };

}  // namespace

int64_t numberAt(const Number& light) {
    // The 254 levels have 253 steps between them. Level 128 from 0 to 100 gives 100 * 127 / 253 =
    // 50.2, so 50. Levels 0 and 255 count as 1 and 254.
    const auto steps = static_cast<double>(std::clamp<int64_t>(light.Level, 1, 254) - 1);
    return light.Min + std::llround(static_cast<double>(light.Max - light.Min) * steps / 253);
}

numbers::numbers(core& shared)
    : recordKind(shared, {.Name = "Number",
                          .Plural = "Numbers",
                          .Count = &Counts::Numbers,
                          .Endpoint = 401,
                          .Step = 1,
                          .Parts = {{"on", 0, "power"}, {"level", 0, "brightness"}}}) {
    // The limits here hold for each member alone; apply compares Min with Max. The value has only
    // a getter, so it can't be written.
    offer({
        member("min", Min, &Number::Min, {.Type = "int", .Min = -max, .Max = max}),
        member("max", Max, &Number::Max, {.Type = "int", .Min = -max, .Max = max}),
        member("unit", Unit, &Number::Unit, {.Type = "string", .MaxBytes = 16}),
        setting("value", Attribute::Value, {.Type = "int", .Min = -max, .Max = max},
                [this](int n) { return numberAt(copyOf(n)); }),
    });
    for (int n = 1; n <= Count(); n++) {
        const auto record = copyOf(n);
        // Clamped before the cast, which would turn a saved 300 into 44.
        const auto level = static_cast<uint8_t>(std::clamp<int64_t>(record.Level, 1, 254));
        const auto on = std::make_shared<cluster::OnOff>(record.On, shared.clock);
        lights.push_back({on, cluster::LevelControl::New(on, level, shared.clock)});
    }
}

Result<void> numbers::Add(const AddEndpoint& add, const Moment& start) {
    for (int n = 1; n <= Count(); n++) {
        const auto& light = of(lights, n);
        TRY(addFirst(add, n, dimmableLight, {light.On, light.Level}));
        light.On->OnChange = shared.Callback([this, n](bool on) { turned(n, on); });
        // A new switch-off time doesn't change whether the light is on, so the callback is
        // repeated for turned to store it. The capture is a reference because a shared pointer
        // would make the cluster own itself.
        light.On->OnTimer = [&on = *light.On] {
            if (on.On()) on.OnChange(true);
        };
        // Copied before the callbacks below can change the record, as dimmed clears the end of a
        // fade.
        const auto saved = copyOf(n);
        light.Level->OnChange = shared.Callback([this, n](uint8_t level) { dimmed(n, level); });
        light.Level->OnRepeat = light.Level->OnChange;
        // A light whose time was up before the end of its fade keeps its level.
        if (saved.FadeEnd &&
            (!saved.OffAt || *saved.OffAt > std::min(start.Wall, *saved.FadeEnd))) {
            // The clock may be behind after a power cut. OnMove is set later: the saved end stays.
            const auto left = std::min<Duration>(*saved.FadeEnd - start.Wall,
                                                 std::chrono::seconds(saved.FadeSeconds));
            // With 1200 of 1800 seconds left, the fade ends 20 minutes after the start. If its end
            // has passed, the time left is negative.
            light.Level->Resume(static_cast<uint8_t>(saved.FadeTo), start.Mono + left);
        }
        if (saved.OffAt) light.On->Resume(start.Mono + (*saved.OffAt - start.Wall));
        light.Level->OnMove = [this, n](uint8_t to, Duration time) {
            change edit(shared);
            auto next = current(n);
            next.FadeEnd = shared.clock.Now().Wall + time;
            next.FadeTo = to;
            next.FadeSeconds = time / std::chrono::seconds(1);
            // The fade may have ended or been stopped before this got the lock; its end must not
            // be stored then.
            if (of(lights, n).Level->Moving()) store(n, next, edit);
        };
    }
    return {};
}

std::optional<Reading> numbers::Value(int number) const {
    if (!has(number)) return std::nullopt;
    // A number without a change since the start has no entry and gets the default time.
    const auto at = changed.find(number);
    return Reading{static_cast<double>(numberAt(current(number))),
                   at == changed.end() ? MonoTime() : at->second};
}

void numbers::turned(int number, bool on) {
    change edit(shared);
    auto next = current(number);
    // Only a real switch ends the fade. A repeated report, as from OnTimer, keeps it.
    if (next.On != on) next.FadeEnd.reset();
    next.On = on;
    next.OffAt = shared.OffAt(*of(lights, number).On);
    store(number, next, edit);
}

void numbers::dimmed(int number, uint8_t level) {
    change edit(shared);
    auto next = current(number);
    next.Level = level;
    // Each step of a fade comes through here, so its end stays stored until the light stops
    // moving.
    if (!of(lights, number).Level->Moving()) next.FadeEnd.reset();
    store(number, next, edit);
    announce(edit, number, {Attribute::Value});
}

Number numbers::current(int number) const { return recordOf(shared.state.Numbers, number); }

Result<void> numbers::apply(int number, const Number& next, change& after) {
    if (next.Min >= next.Max) return im::Status::ConstraintError;
    store(number, next, after);
    // A new range also moves the value, so all four are announced whichever was written.
    announce(after, number, {Min, Max, Unit, Attribute::Value});
    return {};
}

void numbers::store(int number, const Number& next, change& after) {
    const auto before = current(number);
    if (next == before) return;
    // Only what numberAt uses renews the time of the last change; switching, the unit and the fade
    // don't.
    if (next.Level != before.Level || next.Min != before.Min || next.Max != before.Max) {
        changed[number] = shared.clock.Now().Mono;
    }
    shared.state.Numbers[number] = next;
    after.Save();
}

}  // namespace tarnwel::helper
