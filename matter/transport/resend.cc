/*
 * Works out how long to wait before a message is repeated: resendInterval picks the base from the
 * peer's parameters or this node's own, and resendWait stretches it by the number of repeats so
 * far.
 */
#include "matter/transport/resend.h"

#include <algorithm>

namespace tarnwel::transport {

using std::chrono::duration_cast;
using std::chrono::milliseconds;

Duration resendInterval(const pase::SessionParams& own,
                        const std::optional<pase::SessionParams>& peer,
                        std::optional<Duration> silence) {
    const auto choose = [&](auto pase::SessionParams::*field) {
        // A field of 0 counts as not sent.
        const auto said = peer ? (*peer).*field : 0;
        return milliseconds(said != 0 ? said : own.*field);
    };
    // A peer that was never heard counts as idle.
    const bool awake = silence && *silence < choose(&pase::SessionParams::ActiveThreshold);
    return choose(awake ? &pase::SessionParams::ActiveInterval
                        : &pase::SessionParams::IdleInterval);
}

Duration resendWait(Duration interval, int resends, uint8_t random) {
    const auto base = static_cast<uint64_t>(duration_cast<milliseconds>(interval).count());
    uint64_t wait = base * 1127 >> 10;  // adds a tenth as a margin
    uint64_t grown = 1;
    uint64_t divisor = 1;
    // From 500 ms: 550 for 0 or 1 resends, 880 for 2, and 3604 from 5 on.
    for (int i = 1; i < std::min(resends, 5); i++) {  // after the first, each is 1.6 times as long
        grown *= 16;
        divisor *= 10;
    }
    wait = wait * grown / divisor;
    // Adds up to a quarter: 550 becomes at most 686.
    return milliseconds(wait * (1024 + random) >> 10);
}

}  // namespace tarnwel::transport
