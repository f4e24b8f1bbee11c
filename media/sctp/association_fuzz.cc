/*
 * Feeds an association arbitrary chunks in packets whose tag and checksum are filled in, so that
 * the input gets past Receive's first checks and into the chunk handlers.
 */
#include "media/sctp/association.h"
#include "platform/crypto/hash.h"
#include "tests/kit/clock.h"
#include "tests/kit/random.h"

namespace tarnwel::sctp {

// The input are the chunks of packets, each after an octet with their size.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    kit::FakeClock clock;
    kit::SeededRandom random(1);
    Bytes tag;
    Association association(clock, random, [&](ByteView packet) {
        // The constructor sends an Init at once. Its tag comes after 12 octets of packet head and
        // 4 of chunk head.
        if (tag.empty()) tag = Copy(packet.subspan(16, 4));
    });
    for (ByteView rest(data, size); !rest.empty();) {
        const auto count = std::min<size_t>(rest[0], rest.size() - 1);
        const auto chunks = rest.subspan(1, count);
        rest = rest.subspan(1 + count);
        Bytes packet(4);
        // Receive takes an Init only under the tag 0.
        const bool begins = !chunks.empty() && chunks[0] == 1;
        Append(packet, begins ? ByteView(Bytes(4)) : tag);
        packet.resize(12);
        Append(packet, chunks);
        Bytes checksum;
        AppendLittle(checksum, crypto::Crc32c(packet));
        std::copy(checksum.begin(), checksum.end(), packet.begin() + 8);
        association.Receive(packet);
        association.Tick();
    }
    return 0;
}

}  // namespace tarnwel::sctp
