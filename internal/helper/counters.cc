/*
 * Counts presses of a plug and opens a contact while enough of them lie within the time window.
 * Switching a plug on leads to press or reset, which change the tally under the mutex and let
 * report compare the count with the target. Ticks call report too, because presses also expire
 * without anyone doing anything, and they turn the plugs off again. The settings are saved, but
 * the tallies live only in memory and start empty.
 */
#include "internal/helper/counters.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel::helper {
namespace {

enum Attribute : uint32_t { Target = 0x0E, Window = 0x0F, Count = 0x13 };

constexpr size_t maxPresses = 65535;  // without a time window, the oldest are dropped

}  // namespace

counters::counters(core& shared)
    : recordKind(shared, {.Name = "Counter",
                          .Plural = "Counters",
                          .Count = &Counts::Counters,
                          .Endpoint = 604,
                          .Step = 4,
                          .Parts = {{"count", 0, "power"},
                                    {"reached", 1, "contact", "open"},
                                    {"reset", 2, "power"}}}),
      tallies(static_cast<size_t>(Count())) {
    offer({
        member("target", Target, &Counter::Target, {.Type = "uint", .Min = 1, .Max = 1000}),
        member("window", Window, &Counter::Window, {.Type = "uint", .Max = 604800, .Unit = "s"}),
        setting("count", Attribute::Count, {.Type = "uint", .Max = maxPresses},
                [this](int n) {
                    const MutexLock lock(this->shared.mutex);
                    return static_cast<int64_t>(count(n, this->shared.clock.Now().Mono));
                }),
    });
    for (int n = 1; n <= Count(); n++) {
        all.push_back({std::make_shared<cluster::OnOff>(false, shared.clock),
                       std::make_shared<cluster::BooleanState>(true),
                       std::make_shared<cluster::OnOff>(false, shared.clock)});
    }
}

Result<void> counters::Add(const AddEndpoint& add, const Moment&) {
    for (int n = 1; n <= Count(); n++) {
        const auto& own = of(all, n);
        TRY(addFirst(add, n, onOffPlug, {own.Count}));
        TRY(addPart(add, n, 1, contactSensor, {own.Reached}));
        TRY(addPart(add, n, 2, onOffPlug, {own.Reset}));
        // Only switching on counts. The helper's own switching off in Tick arrives here too and
        // must do nothing.
        own.Count->OnChange = shared.Callback([this, n](bool on) {
            if (on) press(n);
        });
        own.Reset->OnChange = shared.Callback([this, n](bool on) {
            if (on) reset(n);
        });
    }
    return {};
}

void counters::Tick(const Moment& now, change& after) {
    for (int n = 1; n <= Count(); n++) {
        report(n, now.Mono, after);
        // Clears the mark under the mutex, but sets the plugs afterwards, because their callbacks
        // take it.
        if (!std::exchange(of(tallies, n).Held, false)) continue;
        after.Then([own = of(all, n)] {
            own.Count->Set(false);
            own.Reset->Set(false);
        });
    }
}

bool counters::NeedsTicks() const {
    // Reached counts even with no presses left: reading the count drops old presses without a
    // report, and the contact still has to close.
    return std::any_of(tallies.begin(), tallies.end(), [](const tally& one) {
        return one.Held || one.Reached || !one.Presses.empty();
    });
}

Counter counters::current(int counter) const { return recordOf(shared.state.Counters, counter); }

Result<void> counters::apply(int counter, const Counter& next, change& after) {
    shared.state.Counters[counter] = next;
    after.Save();
    report(counter, shared.clock.Now().Mono, after);
    announce(after, counter, {Target, Window});
    return {};
}

void counters::press(int counter) {
    change edit(shared);
    // Read with the mutex held, so that presses are stored in the order of their times. The count
    // relies on the oldest being in front.
    const MonoTime at = shared.clock.Now().Mono;
    of(tallies, counter).Presses.push_back(at);
    of(tallies, counter).Held = true;
    edit.Log(Format("counter {}: {}", counter, count(counter, at)));
    report(counter, at, edit);
}

void counters::reset(int counter) {
    change edit(shared);
    of(tallies, counter).Presses.clear();
    of(tallies, counter).Held = true;
    edit.Log(Format("counter {}: reset", counter));
    report(counter, shared.clock.Now().Mono, edit);
}

size_t counters::count(int counter, MonoTime now) {
    auto& counted = of(tallies, counter).Presses;
    const std::chrono::seconds window(current(counter).Window);
    const auto isOver = [&] {
        return counted.size() > maxPresses ||
               (window.count() > 0 && !counted.empty() && now - counted.front() >= window);
    };
    while (isOver()) counted.pop_front();
    return counted.size();
}

void counters::report(int counter, MonoTime now, change& after) {
    const bool reached = static_cast<int64_t>(count(counter, now)) >= current(counter).Target;
    // Goes on only when the result flips. Controllers therefore hear of a new count when it
    // crosses the target, not at each press.
    if (std::exchange(of(tallies, counter).Reached, reached) == reached) return;
    after.Show([this, counter]() REQUIRES(shared.mutex) { return of(tallies, counter).Reached; },
               [contact = of(all, counter).Reached](bool open) { contact->Set(!open); });
    announce(after, counter, {Attribute::Count});
}

}  // namespace tarnwel::helper
