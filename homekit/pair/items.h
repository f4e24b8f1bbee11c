#pragma once

#include <optional>
#include <string>

#include "homekit/pair/pairing.h"
#include "homekit/secure/secure.h"
#include "homekit/tlv8/tlv8.h"

// Shared by the messages of this package.
namespace tarnwel::pair {

std::optional<crypto::Key25519> keyOf(const tlv8::Items& message);  // only if it has 32 octets
std::string identifierOf(const tlv8::Items& message);
// Whether a controller may be stored under this id: 1 to 256 octets of UTF-8.
bool isValidID(std::string_view id);
// Decrypts the items inside the message.
Result<tlv8::Items> openInner(const tlv8::Items& message, const secure::SessionKey& key,
                              std::string_view label);

Bytes replyOutOfOrder(const tlv8::Items& message);
Bytes joined(std::initializer_list<ByteView> parts);

}  // namespace tarnwel::pair
