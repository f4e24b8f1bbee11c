/*
 * Helpers that decoders use to check element types: an absent member passes through container as
 * an empty optional, while a wrong type, in a member or in the block itself, becomes an
 * ErrMalformed that names the type found and the one wanted.
 */
#include "matter/im/members.h"

#include "base/text.h"

namespace tarnwel::im {

Error malformed(const std::string& detail) { return Detailed(ErrMalformed, detail); }

Result<std::optional<tlv::Node>> container(const tlv::Node& from, uint8_t tag, tlv::Type type,
                                           const char* label) {
    auto member = from.Field(tag);
    if (member && (*member)->Type != type) {
        return malformed(
            Format("{} is a {}, not a {}", label, String((*member)->Type), String(type)));
    }
    return member;
}

Result<void> expect(const tlv::Node& from, tlv::Type type, const char* name) {
    if (from->Type == type) return {};
    return malformed(Format("{} is a {}, not a {}", name, String(from->Type),
                            type == tlv::Type::List ? "list" : "structure"));
}

}  // namespace tarnwel::im
