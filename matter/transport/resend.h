#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "matter/pase/params.h"

namespace tarnwel::transport {

constexpr int maxResends = 4;

// The time in which a peer usually acknowledges. `peer` holds the parameters that it sent, if any,
// and `silence` is the time since its last message, if there was one.
Duration resendInterval(const pase::SessionParams& own,
                        const std::optional<pase::SessionParams>& peer,
                        std::optional<Duration> silence);

// The wait before a message is repeated that was already repeated `resends` times. It grows each
// time. `random` varies it, so that nodes whose messages collided don't collide again.
Duration resendWait(Duration interval, int resends, uint8_t random);

}  // namespace tarnwel::transport
