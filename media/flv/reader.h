#pragma once

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <utility>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::flv {

// Like Stream::Read: waits for at least one octet and returns the number of octets, or ErrEnd.
using Source = std::function<Result<size_t>(std::span<uint8_t> into)>;

inline constexpr size_t MaxTagSize = 4 << 20;

struct Tag {
    uint8_t Type = 0;
    uint32_t Time = 0;  // in milliseconds
    Bytes Data;
};

// Splits an FLV stream into its tags. Not thread-safe.
class Reader {
public:
    explicit Reader(Source source) : source(std::move(source)) {}

    // ErrEnd only when the stream ends between two tags. Don't call it again after a failure.
    Result<Tag> Next();

private:
    Result<void> readHeader();
    Result<void> fill();
    Result<Bytes> read(size_t count, std::string_view what);

    const Source source;
    std::array<uint8_t, 4096> buffer{};
    size_t taken = 0, filled = 0;
    bool begun = false;
};

}  // namespace tarnwel::flv
