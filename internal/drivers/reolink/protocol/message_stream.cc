#include "internal/drivers/reolink/protocol/message_stream.h"

#include <algorithm>

namespace tarnwel::reolink::protocol {

constexpr size_t minInputSize = 16 << 10;

Result<void> messageStream::Write(const Context& context, ByteView message) {
    TRY(const auto mine, writing.Take(context));
    auto result = stream->Write(context, message);
    if (!result) Close();  // a part of the message may have been sent
    return result;
}

Result<Message> messageStream::Read(const Context& context, const Cipher& cipher) {
    if (context.Ended()) return context.Cause();
    Message message;
    for (;;) {
        TRY(const auto size,
            ParseMessage(ByteView(input).subspan(start, end - start), cipher, message));
        start += size;
        if (size != 0) break;
        TRY(fill(context));
    }
    if (message.Command == command::KeepAlive) {
        // If this fails, so will the next read.
        (void)Write(context, EncodeMessage(command::KeepAlive, message.ID, Class::Modern, {}, {}));
    }
    return message;
}

// The buffer only grows for a message that doesn't fit, and messages have a maximum size.
Result<void> messageStream::fill(const Context& context) {
    if (start != 0) {
        std::copy(input.data() + start, input.data() + end, input.data());
        end -= start;
        start = 0;
    }
    if (end == input.size()) input.resize(std::max(minInputSize, 2 * end));
    const auto count = stream->Read(context, std::span(input).subspan(end));
    if (!count) return Is(count.error(), ErrEnd) && end != 0 ? Error(ErrCutShort) : count.error();
    end += *count;
    return {};
}

}  // namespace tarnwel::reolink::protocol
