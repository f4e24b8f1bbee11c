#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/bytes.h"

namespace tarnwel {

// Base64 with the standard alphabet ("+/") and padding.
std::string EncodeBase64(ByteView octets);
// Nothing when it is anything else; line ends (CR, LF) between the characters don't count.
std::optional<Bytes> DecodeBase64(std::string_view text);

// The alphabet for addresses and names ("-_"), without padding.
std::string EncodeBase64Url(ByteView octets);
std::optional<Bytes> DecodeBase64Url(std::string_view text);

}  // namespace tarnwel
