/*
 * Feeds arbitrary octets to the parser as a run of messages and aborts if the sizes that come back
 * can't be true.
 */
#include <cstdlib>

#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink::protocol {

// Messages never exceed their octets, and deciphering never makes their data longer.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    const Cipher session{static_cast<CipherKind>(size % 3), Copy(AsBytes("EADFAC5BFBD12BE4"))};
    binaryData binary(session, IsMedia);
    Message message;
    for (ByteView rest(data, size);;) {
        // An error counts as 0 too and ends the run. Otherwise `rest` gets shorter in each round,
        // so the loop ends.
        const auto taken = ParseMessage(rest, session, message).value_or(0);
        if (taken == 0) return 0;
        if (taken > rest.size() || message.Raw.size() >= taken) abort();
        if (message.Body().size() + message.Payload.size() != message.Raw.size()) abort();
        if (binary.data(message).size() > message.Raw.size()) abort();
        rest = rest.subspan(taken);
    }
}

}  // namespace tarnwel::reolink::protocol
