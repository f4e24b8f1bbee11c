#pragma once

#include <memory>
#include <utility>

#include "base/stream.h"

namespace tarnwel::kit {

// One end of a connection in memory: what one writes, the other reads. Both may be used from any
// thread, and either may go first.
class MemoryStream final : public Stream {
public:
    using Ends = std::pair<std::unique_ptr<MemoryStream>, std::unique_ptr<MemoryStream>>;
    // Up to `held` octets travel each way before Write waits for the reader.
    static Ends Pair(size_t held = 1 << 20);
    // Gives these octets and then ends; what is written to it is lost.
    static std::unique_ptr<MemoryStream> Of(ByteView octets);
    ~MemoryStream() override;

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override;
    Result<void> Write(const Context& context, ByteView octets) override;
    void Close() override;  // the other end reads what was written, then ErrEnd

    void SetPieces(size_t max);  // from now on a Read gives at most so many octets
    std::string Peer() const override { return "memory"; }

private:
    struct lane;
    MemoryStream(std::shared_ptr<lane> in, std::shared_ptr<lane> out);

    const std::shared_ptr<lane> in;
    const std::shared_ptr<lane> out;
};

}  // namespace tarnwel::kit
