#pragma once

#include <cstdint>
#include <optional>

#include "base/clock.h"
#include "matter/pase/params.h"

namespace tarnwel::transport {

constexpr int maxResends = 4;

// How long a peer usually takes to acknowledge. `peer` is what it said about itself, if it did, and
// `silence` the time since it was heard last, if it ever was.
Duration resendInterval(const pase::SessionParams& own,
                        const std::optional<pase::SessionParams>& peer,
                        std::optional<Duration> silence);

// How long to wait before a message is sent again that has been `resends` times: it grows, and
// `random` spreads it so that nodes that collided once don't do so again.
Duration resendWait(Duration interval, int resends, uint8_t random);

}  // namespace tarnwel::transport
