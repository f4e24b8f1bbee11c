#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/options.h"

namespace tarnwel {

// "tarnwel-server ui code|reset": shows the web page's setup code, or clears its password. It works
// on the file alone, with or without a running server.
Result<void> runUI(const std::vector<std::string>& arguments, const Options::Print& print);

// The text as one word of a command line that a person can paste.
std::string shellQuote(std::string_view text);

}  // namespace tarnwel
