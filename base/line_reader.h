#pragma once

#include <string>

#include "base/stream.h"

namespace tarnwel {

inline constexpr ErrorKind ErrLineTooLong{"line too long"};

// Reads a stream line by line. It reads ahead, so all further reading goes through it. For one
// thread at a time.
class LineReader {
public:
    // `stream` must outlive it. A line may have `maxLength` octets before its end, which is any one
    // of `ends`.
    LineReader(Stream& stream, size_t maxLength, std::string ends = "\n");

    // The next line, without its end and without a carriage return before that. The last line needs
    // no end; after it comes ErrEnd.
    //
    // Reading can go on after a failure: nothing is lost when the context ends in the middle of a
    // line, and the rest of a line that was ErrLineTooLong is passed over.
    Result<std::string> Next(const Context& context);

    // Reads octets between lines, such as a body whose length a line has given. Works like
    // Stream::Read.
    Result<size_t> Read(const Context& context, std::span<uint8_t> into);

private:
    Result<void> readMore(const Context& context);
    Result<std::string> takeLine(size_t length);

    Stream& stream;
    const size_t maxLength;
    const std::string ends;
    std::string held;
    bool skipping = false;  // the rest of a line that was too long
};

}  // namespace tarnwel
