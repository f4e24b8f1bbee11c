#pragma once

#include <optional>

#include "base/clock.h"
#include "platform/http/message.h"

namespace tarnwel::http {

// The header "Date": when a message was sent, by its sender's clock. Nothing if it is missing or
// malformed.
std::optional<WallTime> DateOf(const HeaderList& headers);

}  // namespace tarnwel::http
