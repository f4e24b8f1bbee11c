#pragma once

#include <memory>
#include <utility>

#include "base/stream.h"

namespace tarnwel::kit {

// One end of a connection in memory: each end reads what the other writes. Any thread may use
// either end, and either may be destroyed first.
class MemoryStream final : public Stream {
public:
    using Ends = std::pair<std::unique_ptr<MemoryStream>, std::unique_ptr<MemoryStream>>;
    // Each direction holds up to `held` octets. After that Write waits for the reader.
    static Ends Pair(size_t held = 1 << 20);
    // A stream that gives these octets and then ends. Whatever is written to it is dropped.
    static std::unique_ptr<MemoryStream> Of(ByteView octets);
    ~MemoryStream() override;

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override;
    Result<void> Write(const Context& context, ByteView octets) override;
    void Close() override;  // the other end can still read the rest, then gets ErrEnd

    void SetPieces(size_t max);  // limits the octets of each later Read
    std::string Peer() const override { return "memory"; }

private:
    struct lane;
    MemoryStream(std::shared_ptr<lane> in, std::shared_ptr<lane> out);

    const std::shared_ptr<lane> in;
    const std::shared_ptr<lane> out;
};

}  // namespace tarnwel::kit
