/*
 * Gives element types and tags a readable form, and tells which types hold other elements.
 */
#include "matter/tlv/element.h"

#include <array>

#include "base/text.h"

namespace tarnwel::tlv {

std::string String(Type type) {
    // Indexed by the value of Type, so the order must follow the enum. A number beyond the end
    // prints as, say, Type(12).
    static constexpr std::array<const char*, 12> names{"int",     "uint",   "bool",   "float32",
                                                       "float64", "string", "octets", "null",
                                                       "struct",  "array",  "list",   "end"};
    const auto number = static_cast<uint8_t>(type);
    return number < names.size() ? names[number] : Format("Type({})", number);
}

bool IsContainer(Type type) {
    return type == Type::Struct || type == Type::Array || type == Type::List;
}

std::string Tag::String() const {
    switch (Kind) {
        case TagKind::Anonymous: return "anonymous";
        case TagKind::Context: return Format("{}", Number);
        case TagKind::Profile: break;
    }
    // A kind outside the enum would also end here.
    return Format("0x{:08X}::{}", Profile, Number);
}

}  // namespace tarnwel::tlv
