/*
 * Aborts when the values decoded from arbitrary octets add up to more octets than the input had.
 */
#include <cstdlib>

#include "homekit/tlv8/tlv8.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    const auto items = tlv8::Decode({octets, size});
    if (!items) return 0;
    size_t values = 0;
    for (const auto& item : *items) values += item.Value.size();
    if (values > size) std::abort();
    return 0;
}
