#include <cstdlib>

#include "base/bytes.h"
#include "platform/json/value.h"

namespace json = tarnwel::json;

// What is read can be written, and reads back as the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto value = json::Parse(tarnwel::AsText({data, size}));
    if (!value) return 0;
    for (const auto layout : {json::Compact, json::Indented}) {
        const auto again = json::Parse(json::Encode(*value, layout));
        if (!again || !(*again == *value)) abort();
    }
    return 0;
}
