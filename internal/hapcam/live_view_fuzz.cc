#include <cstdlib>

#include "internal/hapcam/opus_packer.h"
#include "internal/hapcam/relay.h"
#include "internal/hapcam/remote_media.h"

// The parts of a camera's payloads that views parse.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* octets, size_t size) {
    using namespace tarnwel;
    using namespace tarnwel::hapcam;
    const ByteView payload(octets, size);
    videoStats().lookAtH264(payload);
    videoStats().lookAtH265(payload);
    (void)lengthPrefixed(payload);

    // Regrouping loses no frame, and makes only valid packets.
    const auto contents = opusFrames(payload);
    if (!contents) return 0;
    size_t frames = 0;
    opusPacker packer(std::chrono::milliseconds(60), [&](ByteView packet, uint32_t) {
        const auto joined = opusFrames(packet);
        if (!joined) std::abort();
        frames += joined->count;
    });
    for (uint32_t i = 0; i < 3; i++) packer.push(payload, i);
    packer.flush();
    if (frames != 3 * contents->count) std::abort();
    return 0;
}
