/*
 * Lets Stream callers talk to a child process over one end of a pipe, with the waiting left to
 * system::Shared.
 */
#include "platform/process/pipe.h"

#include <unistd.h>

#include <utility>

namespace tarnwel::process {

pipeEnd::pipeEnd(system::Descriptor open) : pipe(std::move(open)) {
    if (!*pipe.Take()) pipe.Close();  // the command asked for none
}

Result<size_t> pipeEnd::Read(const Context& context, std::span<uint8_t> into) {
    TRY(const size_t got, pipe.Read(context, "read from program", [&](int from) {
        return read(from, into.data(), into.size());
    }));
    // For a pipe, zero octets mean that no writer is left. An empty `into` would look the same.
    if (got == 0) return ErrEnd;
    return got;
}

Result<void> pipeEnd::Write(const Context& context, ByteView octets) {
    while (!octets.empty()) {
        TRY(const size_t written, pipe.Write(context, "write to program", [&](int to) {
            return write(to, octets.data(), octets.size());
        }));
        // A pipe may take only a part, so the rest goes into another round.
        octets = octets.subspan(written);
    }
    return {};
}

void pipeEnd::Close() { pipe.Close(); }

}  // namespace tarnwel::process
