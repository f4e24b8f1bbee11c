#pragma once

#include <functional>

#include "base/bytes.h"
#include "base/result.h"

// Readers of ffmpeg's output. Each takes it in pieces of any size, and an empty piece at the end.
namespace tarnwel::transcode {

inline constexpr ErrorKind ErrNotOgg{"transcode: not an Ogg stream"};

using deliver = std::function<void(ByteView)>;

// Splits H.264 in Annex B at its access unit delimiters, and delivers the pictures without them. So
// a picture comes out only when the next one begins.
class pictureReader {
public:
    void take(ByteView piece, const deliver& picture);

private:
    Bytes pending;
    size_t searched = 0;  // no delimiter begins before this, except the pending picture's own
};

// Takes the Opus packets out of Ogg pages (RFC 3533 and 7845), without the two header packets.
class oggReader {
public:
    Result<void> take(ByteView piece, const deliver& opus);

private:
    Result<size_t> page(ByteView octets, const deliver& opus);

    Bytes pending;  // an incomplete page
    Bytes packet;   // the part that has arrived
};

}  // namespace tarnwel::transcode
