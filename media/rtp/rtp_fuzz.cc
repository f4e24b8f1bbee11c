#include <cstdlib>

#include "media/rtp/nal.h"
#include "media/rtp/rtcp.h"

namespace tarnwel::rtp {
namespace {

Bytes rewritten(const std::vector<Control>& packets) {
    Bytes octets;
    for (const auto& packet : packets) AppendRTCP(octets, packet);
    return octets;
}

}  // namespace

// What was read can be written and reads back as the same, and no video makes a packet too large.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    Bytes written;
    if (const auto packet = Parse({data, size})) {
        packet->Extension(1);
        Marshal(*packet, written);
        const auto again = Parse(written);
        if (!again || !Equal(again->Payload, packet->Payload)) abort();
    }
    if (const auto packets = ParseRTCP({data, size}); packets && !packets->empty()) {
        const auto again = ParseRTCP(rewritten(*packets));
        if (!again || rewritten(*again) != rewritten(*packets)) abort();
    }
    for (const auto codec : {Codec::H264, Codec::H265}) {
        Packetizer(codec, 96, 1, 0).Packetize({data, size}, 0, [&](const Packet& packet) {
            Marshal(packet, written);
            if (packet.Payload.empty() || written.size() > MaxPacketSize) abort();
        });
    }
    return 0;
}

}  // namespace tarnwel::rtp
