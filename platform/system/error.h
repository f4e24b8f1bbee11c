#pragma once

#include <string_view>

#include "base/error.h"

namespace tarnwel::system {

// The failures that callers check most often. For others, see their Number.
inline constexpr ErrorKind ErrNotFound{"no such file or directory"};
inline constexpr ErrorKind ErrExists{"file exists"};
inline constexpr ErrorKind ErrNotAllowed{"permission denied"};
inline constexpr ErrorKind ErrAddressInUse{"address already in use"};

struct Failure : ErrorFields {
    explicit Failure(int number) : Number(number) {}
    int Number;  // ENOSPC and the like
};

// Makes "open /etc/x: permission denied" from "open /etc/x" and an errno. Is finds its kind, and
// As<Failure> its number.
Error Failed(std::string_view what, int number);

}  // namespace tarnwel::system
