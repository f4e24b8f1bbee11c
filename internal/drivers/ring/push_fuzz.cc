#include "internal/drivers/ring/push.h"

namespace tarnwel {

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ring::ParsePush(AsText({data, size}));
    return 0;
}

}  // namespace tarnwel
