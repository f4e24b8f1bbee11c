#include "matter/tlv/encoding.h"
#include "matter/tlv/node.h"

using namespace tarnwel;  // NOLINT

// Every element that can be read can be walked, and written again unless its tags are misplaced.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const ByteView octets(data, size);
    tlv::Reader reader(octets);
    while (reader.Next()) {
    }
    const auto node = tlv::Decode(octets);
    if (!node) return 0;
    for (const tlv::Node& kid : node->Kids()) {
        if (kid->Tag.Kind == tlv::TagKind::Context && !node->Field(kid->Tag.Number)) {
            __builtin_trap();
        }
    }
    tlv::Writer to;
    node->Write(to, (*node)->Tag);
    const auto again = to.Finish();
    if (!again && Is(again.error(), tlv::ErrTagNotAllowed)) return 0;
    if (!again || again->size() > size || !tlv::Decode(*again)) __builtin_trap();
    return 0;
}
