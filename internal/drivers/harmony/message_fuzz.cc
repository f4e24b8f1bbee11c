/*
 * Feeds arbitrary octets to the parsers of a hub's texts, and passes the data of each successful
 * answer to both readers, whichever request it would belong to.
 */
#include "internal/drivers/harmony/client.h"

using namespace tarnwel;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    const auto text = AsText({octets, size});
    (void)harmony::ParseProvision(text);

    const auto message = harmony::ParseMessage(text);
    if (const auto* answer = std::get_if<harmony::Answer>(&message); answer && answer->Data) {
        (void)harmony::ParseConfig(*answer->Data);
        (void)harmony::ParseCurrentActivity(*answer->Data);
    }
    return 0;
}
