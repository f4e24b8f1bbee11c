#pragma once

#include <optional>
#include <string>

#include "homekit/pair/pairing.h"
#include "homekit/secure/secure.h"
#include "homekit/tlv8/tlv8.h"

// What the messages of this package have in common.
namespace tarnwel::pair {

std::optional<crypto::Key25519> keyOf(const tlv8::Items& message);  // when it has 32 octets
std::string identifierOf(const tlv8::Items& message);
// Whether a controller may be stored under this id: 1 to 256 octets of UTF-8.
bool isValidID(std::string_view id);
// The items that the message carries encrypted.
Result<tlv8::Items> openInner(const tlv8::Items& message, const secure::SessionKey& key,
                              std::string_view label);

Bytes replyOutOfOrder(const tlv8::Items& message);
Bytes joined(std::initializer_list<ByteView> parts);

}  // namespace tarnwel::pair
