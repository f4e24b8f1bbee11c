#pragma once

#include <string>
#include <string_view>

#include "base/bytes.h"

namespace tarnwel {

// Base64 with the standard alphabet ("+/") and padding.
std::string EncodeBase64(ByteView octets);
// False when it is anything else; line ends (CR, LF) between the characters don't count.
bool DecodeBase64(std::string_view text, Bytes& into);

// The alphabet for addresses and names ("-_"), without padding.
std::string EncodeBase64Url(ByteView octets);
bool DecodeBase64Url(std::string_view text, Bytes& into);

}  // namespace tarnwel
