/*
 * Feeds arbitrary bytes to ParseDiscovery and aborts if name and UUID together outgrow the input.
 */
#include <cstdlib>

#include "internal/drivers/xbox/client.h"

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto found = tarnwel::xbox::ParseDiscovery({octets, size});
    if (found && found->Name.size() + found->UUID.size() > size) std::abort();
    return 0;
}
