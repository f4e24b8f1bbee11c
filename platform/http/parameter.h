#pragma once

#include <string_view>

namespace tarnwel::http {

// Finds a parameter in a header's list such as: name="a;b"; size=3. Gives "" if it isn't there.
// Browsers write a quote within quotes as %22.
std::string_view Parameter(std::string_view list, std::string_view wanted, char separator = ';');

}  // namespace tarnwel::http
