#pragma once

#include <string>
#include <vector>

#include "base/stream.h"
#include "platform/system/shared.h"

// Shared by this package's sources.

namespace tarnwel::process {

// This program's end of a pipe to a child, or none at all.
class pipeEnd final : public Stream {
public:
    explicit pipeEnd(system::Descriptor open);

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override;
    Result<void> Write(const Context& context, ByteView octets) override;
    void Close() override;

private:
    system::Shared pipe;
};

// The argument list for execve(2) and similar calls; it points into the texts.
std::vector<char*> argumentList(const std::string& program,
                                const std::vector<std::string>& arguments);

}  // namespace tarnwel::process
