/*
 * Parses one TLV structure into a flat list of its members with context tags and then finds them
 * by tag, with checks of type, range and length. Both entry points go through read, which walks
 * the structure once and refuses repeated tags. The getters rely on that and take the first match.
 */
#include "matter/pase/fields.h"

#include <bitset>

#include "base/text.h"
#include "matter/tlv/reader.h"

namespace tarnwel::pase {
namespace {

Result<tlv::Element> next(tlv::Reader& reader) {
    auto element = reader.Next();
    if (!element) return Wrap("pase", element.error());
    return element;
}

}  // namespace

Result<fields> fields::OfMessage(ByteView payload) { return read(payload, tlv::Anonymous); }

Result<fields> fields::Of(const member& structure) {
    return read(structure.Raw, structure.Element.Tag);
}

// The tag is the one that the structure itself must have: none for a message, its own for a nested
// member.
Result<fields> fields::read(ByteView element, tlv::Tag tag) {
    tlv::Reader reader(element);
    TRY(const auto structure, next(reader));
    if (structure.Type != tlv::Type::Struct || structure.Tag != tag) return ErrMalformed;
    fields result;
    for (;;) {
        const ByteView start = reader.Rest();
        TRY(const auto found, next(reader));
        if (found.Type == tlv::Type::End) break;
        // Next has read only the start of a container. Leave skips to its end, so the loop sees no
        // members of deeper levels and their End isn't taken for ours.
        if (tlv::IsContainer(found.Type)) {
            if (auto left = reader.Leave(); !left) return Wrap("pase", left.error());
        }
        if (found.Tag.Kind != tlv::TagKind::Context) continue;
        // The encoding is what the reader has consumed since start: with 40 octets left before and
        // 28 after, it is the first 12. For a container this includes its content and end, so Of
        // can parse it again.
        result.members.push_back({found, start.first(start.size() - reader.Rest().size())});
    }
    if (!reader.AtEnd()) return Error("pase: data after the message structure");

    // A context tag's number is a single octet, so 256 bits are enough.
    std::bitset<256> seen;
    for (const auto& member : result.members) {
        const uint32_t number = member.Element.Tag.Number;
        if (seen.test(number)) return Errorf("pase: field {} repeated", number);
        seen.set(number);
    }
    return result;
}

// The pointer leads into members and is valid only as long as they are.
const fields::member* fields::Find(uint8_t tag) const {
    for (const auto& member : members) {
        if (member.Element.Tag.Number == tag) return &member;
    }
    return nullptr;
}

Result<std::optional<uint64_t>> fields::Uint(uint8_t tag, uint64_t max) const {
    const member* const found = Find(tag);
    // An absent field is a success with an empty value; only a present one with a wrong type or
    // size is an error.
    if (found == nullptr) return std::optional<uint64_t>();
    if (found->Element.Type != tlv::Type::Uint || found->Element.Uint > max) {
        return Errorf("pase: field {} is not an unsigned integer up to {}", tag, max);
    }
    return found->Element.Uint;
}

Result<uint64_t> fields::NeedUint(uint8_t tag, uint64_t max) const {
    TRY(const auto value, Uint(tag, max));
    if (!value) return Errorf("pase: field {} missing", tag);
    return *value;
}

Result<bool> fields::NeedBool(uint8_t tag) const {
    const member* const found = Find(tag);
    if (found == nullptr || found->Element.Type != tlv::Type::Bool) {
        return Errorf("pase: field {} is not a boolean", tag);
    }
    return found->Element.Bool;
}

Result<ByteView> fields::needOctets(uint8_t tag, size_t length) const {
    const member* const found = Find(tag);
    // The length must match exactly, because NeedOctets copies the octets into an array of that
    // size.
    if (found == nullptr || found->Element.Type != tlv::Type::Octets ||
        found->Element.Data.size() != length) {
        return Errorf("pase: field {} is not a {}-byte octet string", tag, length);
    }
    return found->Element.Data;
}

}  // namespace tarnwel::pase
