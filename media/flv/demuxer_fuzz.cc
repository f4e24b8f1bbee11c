/*
 * Feeds arbitrary octets through the demuxer until it ends or fails, and aborts if a frame or its
 * wrapped form breaks a bound.
 */
#include <algorithm>
#include <cstdlib>

#include "media/flv/demuxer.h"

namespace tarnwel::flv {

// No frame may be empty, or larger than the stream allows.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    ByteView rest(data, size);
    Demuxer demuxer([&](std::span<uint8_t> into) -> Result<size_t> {
        if (rest.empty()) return ErrEnd;
        const size_t count = std::min(into.size(), rest.size());
        std::copy_n(rest.begin(), count, into.begin());
        rest = rest.subspan(count);
        return count;
    });
    while (const auto frame = demuxer.Next()) {
        if (frame->Video ? frame->NALUs.empty() : frame->AAC.empty()) abort();
        // A unit of n octets takes at least n + 1 in the stream and n + 4 here, at worst 5 for 2.
        if (AnnexB(frame->NALUs).size() > 3 * size) abort();
        if (const auto sound = ADTS(demuxer.ASC, frame->AAC); sound && sound->size() > size)
            abort();
    }
    return 0;
}

}  // namespace tarnwel::flv
