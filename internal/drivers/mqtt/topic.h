#pragma once

#include <string_view>

#include "base/result.h"

// A topic is levels with "/" between them. In a filter the level "+" stands for any one level, and
// a last level "#" for any number of them, also none.
namespace tarnwel::mqtt {

bool Match(std::string_view filter, std::string_view topic);
bool HasWildcard(std::string_view topic);

// Refuses a filter or topic for which a broker would hang up.
Result<void> CheckTopic(std::string_view filter);

}  // namespace tarnwel::mqtt
