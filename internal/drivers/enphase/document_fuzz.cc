/*
 * Runs each input through the three gateway parsers, Major and RenewalTime; results are dropped,
 * so only crashes and sanitizer reports count.
 */
#include "base/bytes.h"
#include "internal/drivers/enphase/client.h"

namespace tarnwel {

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const auto text = AsText({data, size});
    if (const auto info = enphase::ParseInfo(text)) info->Major();
    (void)enphase::ParseProduction(text);
    (void)enphase::ParseSum(text);
    enphase::RenewalTime(text);
    return 0;
}

}  // namespace tarnwel
