/*
 * Cuts the fuzzer's input twice with MediaReader, whole and in small pieces, and aborts if the
 * data of the packets differs.
 */
#include <algorithm>
#include <cstdlib>

#include "internal/drivers/reolink/protocol/live.h"

namespace tarnwel::reolink::protocol {
namespace {

std::vector<Bytes> cut(ByteView stream, size_t pieceSize) {
    std::vector<Bytes> packets;
    MediaReader reader;
    for (size_t at = 0; at < stream.size(); at += pieceSize) {
        (void)reader.Add(stream.subspan(at, std::min(pieceSize, stream.size() - at)),
                         [&](const Media& media) { packets.push_back(Copy(media.Data)); });
    }
    return packets;
}

}  // namespace

// A stream must give the same packets however it is divided.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    // Pieces have 1 to 37 octets; an input of 100 gives 27. An empty input makes the first size 0,
    // but then the loop doesn't run.
    if (cut({data, size}, size) != cut({data, size}, 1 + size % 37)) abort();
    return 0;
}

}  // namespace tarnwel::reolink::protocol
