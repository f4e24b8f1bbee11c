#pragma once

#include <memory>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "base/stream.h"
#include "platform/system/descriptor.h"

// What this package's sources share.

namespace tarnwel::process {

// This program's end of a pipe to a child, or none at all.
class pipeEnd final : public Stream {
public:
    explicit pipeEnd(system::Descriptor pipe);

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override;
    Result<void> Write(const Context& context, ByteView octets) override;
    void Close() override;

private:
    std::shared_ptr<system::Descriptor> share();

    system::Readiness waiting;
    Mutex mutex;
    // Whoever reads or writes has a share, so that the number isn't another file's meanwhile.
    std::shared_ptr<system::Descriptor> pipe GUARDED_BY(mutex);
};

// What execve(2) and its like take; it points into the texts.
std::vector<char*> argumentList(const std::string& program,
                                const std::vector<std::string>& arguments);

}  // namespace tarnwel::process
