#include <cstdlib>

#include "base/cursor.h"
#include "internal/drivers/reolink/udp/link.h"

namespace tarnwel::reolink::udp {

// The input is a series of datagrams, each after an octet with its length. A link must not return
// more data than it received, and must send only valid packets. Each datagram is also tried as a
// negotiation's body, because most would fail the checksum.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    MonoTime now;
    Link link(0, 1, now);
    (void)link.Write(Bytes(3 * MaxPayloadSize));
    for (Cursor in({data, size}); !in.AtEnd();) {
        const auto datagram = in.Take(in.Octet());
        now += 10 * Link::TickPeriod;
        if (!link.Receive(datagram, now)) break;
        if (!link.Receive(Encode(Negotiation{1, std::string(AsText(datagram))}), now)) break;
        const auto answers = link.Tick(now).value();
        for (const auto& answer : answers) {
            if (!Decode(answer)) abort();
        }
    }
    Bytes stream(size + 1);
    if (link.Read(stream) > size) abort();
    return 0;
}

}  // namespace tarnwel::reolink::udp
