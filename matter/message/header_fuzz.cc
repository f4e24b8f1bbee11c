#include "matter/message/cipher.h"

using namespace tarnwel;  // NOLINT

// A header that was read from a datagram can be written again, and then reads the same.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    static message::Cipher cipher(message::Key{});
    const ByteView datagram(data, size);
    (void)cipher.OpenGroup(datagram);

    ByteView rest = datagram;
    const auto header = message::DecodeHeader(rest);
    if (!header) return 0;
    Bytes again;
    if (!header->AppendTo(again) || again.size() != size - rest.size()) __builtin_trap();

    const auto protocol = message::DecodeProtocolHeader(rest);
    if (protocol && !protocol->AppendTo(again)) __builtin_trap();
    return 0;
}
