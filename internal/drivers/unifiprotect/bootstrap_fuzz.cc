/*
 * Feeds any bytes to ParseBootstrap as text and ignores the result, error or not.
 */
#include "internal/drivers/unifiprotect/client.h"

namespace tarnwel {

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    (void)unifiprotect::ParseBootstrap(AsText({data, size}));
    return 0;
}

}  // namespace tarnwel
