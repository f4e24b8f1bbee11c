#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "platform/net/address.h"

namespace tarnwel::net {

// The addresses of a host, at least one, in the order in which to try them. If `host` is an
// address, returns just that.
Result<std::vector<Address>> LookUp(const Context& context, const std::string& host);

}  // namespace tarnwel::net
