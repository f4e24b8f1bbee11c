#pragma once

#include <string>
#include <string_view>

namespace tarnwel {

// "a b" becomes "a%20b" (RFC 3986, 2.1). Letters, digits, "-_.~" and the octets of `keep` stay.
std::string PercentEncode(std::string_view text, std::string_view keep = "");

}  // namespace tarnwel
