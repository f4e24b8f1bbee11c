#pragma once

#include <memory>
#include <string_view>

#include "base/stream.h"

namespace tarnwel::net {

// Connects to a stream socket of this machine by its path; after a leading "@" stands a name in the
// abstract namespace. It never waits: a listener whose queue is full is a failure.
Result<std::unique_ptr<Stream>> ConnectUnix(std::string_view path);

}  // namespace tarnwel::net
