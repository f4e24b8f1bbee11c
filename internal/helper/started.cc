/*
 * Registers one push button and presses it a single time: Add stores a due time on the monotonic
 * clock, and the first Tick at or after it queues the press.
 */
#include "internal/helper/started.h"

namespace tarnwel::helper {

started::started(core& shared)
    : kind(shared, {.Name = "Started",
                    .Plural = "Power back",
                    .Count = &Counts::Started,
                    .Endpoint = 700,
                    .Step = 1,
                    .Parts = {{"started", 0, "button"}}}) {}

Result<void> started::Add(const AddEndpoint& add, const Moment& start) {
    if (Count() == 0) return {};
    TRY(addFirst(add, 1, genericSwitch, {button}));
    const MutexLock lock(shared.mutex);
    due = start.Mono + shared.config.StartedDelay;
    return {};
}

void started::Tick(const Moment& now, change& after) {
    if (!due || now.Mono < *due) return;
    // Cleared first, so later ticks return early and NeedsTicks turns false.
    due.reset();
    after.Log("started: pressed");
    after.Then([button = button] { button->Press(); });
}

bool started::NeedsTicks() const { return due.has_value(); }

}  // namespace tarnwel::helper
