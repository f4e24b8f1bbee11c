/*
 * Asks the stream for what is still missing until the span is full; an empty span succeeds without
 * a read.
 */
#include "base/stream.h"

namespace tarnwel {

Result<void> ReadFull(const Context& context, Stream& stream, std::span<uint8_t> into) {
    for (size_t have = 0; have < into.size();) {
        const auto read = stream.Read(context, into.subspan(have));
        if (!read) {
            // Other errors pass unchanged, even after some octets.
            if (have > 0 && Is(read.error(), ErrEnd)) return ErrCutShort;
            return read.error();
        }
        have += *read;
    }
    return {};
}

}  // namespace tarnwel
