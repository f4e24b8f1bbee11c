#pragma once

#include <string_view>

#include "base/result.h"

// A topic consists of levels with "/" between them. In a filter, the level "+" matches any one
// level, and a last level "#" matches any number of them, even none.
namespace tarnwel::mqtt {

bool Match(std::string_view filter, std::string_view topic);
bool HasWildcard(std::string_view topic);

// Refuses a filter or topic that would make a broker disconnect.
Result<void> CheckTopic(std::string_view filter);

}  // namespace tarnwel::mqtt
