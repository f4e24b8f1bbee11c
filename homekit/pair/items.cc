/*
 * Takes keys, names and sealed items out of decoded pairing messages, and builds joined octets and
 * error replies for them.
 */
#include "homekit/pair/items.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::pair {

std::optional<crypto::Key25519> keyOf(const tlv8::Items& message) {
    const auto value = message.GetOrEmpty(PublicKey);
    crypto::Key25519 key;
    // A missing item has size 0 and fails here like a key of 31 octets, so the copy below always
    // fills the whole array.
    if (value.size() != key.size()) return {};
    std::copy(value.begin(), value.end(), key.begin());
    return key;
}

std::string identifierOf(const tlv8::Items& message) {
    return std::string(AsText(message.GetOrEmpty(Identifier)));
}

bool isValidID(std::string_view id) {
    constexpr size_t maxLength = 256;
    return !id.empty() && id.size() <= maxLength && IsUtf8(id);
}

Result<tlv8::Items> openInner(const tlv8::Items& message, const secure::SessionKey& key,
                              std::string_view label) {
    TRY(const auto opened, secure::Open(key, label, message.GetOrEmpty(Encrypted)));
    return tlv8::Decode(opened);
}

Bytes replyOutOfOrder(const tlv8::Items& message) {
    // The answer's state is one above the received one, so 3 gives 4. A missing state reads as
    // negative and is raised to 1, which gives 2.
    return Reply(static_cast<uint8_t>(std::max(message.Byte(State), 1) + 1), Code::Generic);
}

Bytes joined(std::initializer_list<ByteView> parts) {
    Bytes all;
    for (const auto part : parts) Append(all, part);
    return all;
}

Bytes Reply(uint8_t state, Code code) {
    return tlv8::Encode(
        {tlv8::Byte(State, state), tlv8::Byte(Failure, static_cast<uint8_t>(code))});
}

}  // namespace tarnwel::pair
