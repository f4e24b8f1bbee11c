#pragma once

#include <string>
#include <vector>

#include "base/context.h"
#include "base/options.h"
#include "internal/update/site.h"

namespace tarnwel {

// "tarnwel-server update": installs the newest release, or only checks for one.
Result<void> runUpdate(const Context& context, const update::Site& site,
                       const std::vector<std::string>& arguments, const Options::Print& print);

}  // namespace tarnwel
