/*
 * Keeps alarms in a map ordered by time; setting adds an alarm, and stopping or ringing removes
 * it.
 */
#include "matter/transport/alarm.h"

namespace tarnwel::transport {

std::optional<MonoTime> alarms::next() const {
    if (due.empty()) return {};
    return due.begin()->first;
}

void alarms::run() {
    const auto now = clock.Now().Mono;
    while (!due.empty() && due.begin()->first <= now) {
        alarm& first = *due.begin()->second;
        // Stopping first lets the function set this same alarm again.
        first.stop();
        first.ring();
    }
}

void alarm::set(Duration after) {
    stop();
    place = all.due.emplace(all.clock.Now().Mono + after, this);
}

void alarm::stop() {
    if (place) all.due.erase(*place);
    place.reset();
}

}  // namespace tarnwel::transport
