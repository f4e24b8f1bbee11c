#pragma once

#include <concepts>
#include <cstdint>
#include <optional>
#include <type_traits>

// Sequence numbers and timestamps wrap around (RFC 1982). The later of two is the one that is less
// than half the range ahead.
namespace tarnwel::rtp {

// How far `a` is ahead of `b`; below zero when it is behind.
template <std::unsigned_integral Serial>
constexpr std::make_signed_t<Serial> Ahead(Serial a, std::type_identity_t<Serial> b) {
    return static_cast<std::make_signed_t<Serial>>(static_cast<Serial>(a - b));
}

// Returns numbers that don't wrap: it adds the signed step from each number to the next. The first
// number stays the same; an older one may come out below zero.
template <std::unsigned_integral Serial>
class Unwrapper {
public:
    int64_t Unwrap(Serial next) {
        last = last ? *last + Ahead(next, static_cast<Serial>(*last)) : next;
        return *last;
    }

private:
    std::optional<int64_t> last;
};

}  // namespace tarnwel::rtp
