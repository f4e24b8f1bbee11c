#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/options.h"

namespace tarnwel {

// "tarnwel-server ui code|reset": shows the web page's setup code, or clears its password. It only
// uses the file, whether a server is running or not.
Result<void> runUI(const std::vector<std::string>& arguments, const Options::Print& print);

// Quotes the text as one word of a shell command.
std::string shellQuote(std::string_view text);

// " -dir FOLDER" for a command that a person types, or "" if it uses this folder anyway.
std::string dirArgument(const std::string& dir);

}  // namespace tarnwel
