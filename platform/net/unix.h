#pragma once

#include <memory>
#include <string_view>

#include "base/stream.h"

namespace tarnwel::net {

// Connects to a stream socket of this machine by its path, or by "@" and a name in the abstract
// namespace. Never waits: a listener with a full queue is a failure.
Result<std::unique_ptr<Stream>> ConnectUnix(std::string_view path);

}  // namespace tarnwel::net
