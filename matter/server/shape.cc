/*
 * Turns a TLV node into one line of text by recursion: a container calls Shape for each kid, and a
 * leaf ends the descent.
 */
#include "matter/server/shape.h"

#include "base/text.h"

namespace tarnwel::server {

std::string Shape(const tlv::Node& node) {
    std::string text;
    // An array's elements are anonymous, so they start directly with their type.
    if (node->Tag != tlv::Anonymous) text = node->Tag.String() + ":";
    const std::string type = tlv::String(node->Type);
    // Spaces go between kids, not after them: two give "[int(1) int(2)]" and an empty Struct gives
    // "{}".
    const auto inside = [&](char begin, char end) {
        text += begin;
        bool first = true;
        for (const tlv::Node& kid : node.Kids()) {
            if (!first) text += ' ';
            first = false;
            text += Shape(kid);
        }
        return text + end;
    };
    switch (node->Type) {
        case tlv::Type::Int: return text + Format("int({})", node->Int);
        case tlv::Type::Uint: return text + Format("uint({:#x})", node->Uint);
        case tlv::Type::Bool: return text + Format("bool({})", node->Bool);
        case tlv::Type::String:
        case tlv::Type::Octets: return text + Format("{}[{}]", type, node->Data.size());
        case tlv::Type::Struct: return inside('{', '}');
        case tlv::Type::Array: return inside('[', ']');
        case tlv::Type::List: return inside('(', ')');
        default: return text + type;
    }
}

}  // namespace tarnwel::server
