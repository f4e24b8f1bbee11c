#pragma once

#include <optional>

#include "base/clock.h"
#include "platform/http/message.h"

namespace tarnwel::http {

// When a message was sent, by its sender's clock: its header "Date". Nothing without a sound one.
std::optional<WallTime> DateOf(const HeaderList& headers);

}  // namespace tarnwel::http
