#pragma once

#include <string_view>

#include "base/error.h"

namespace tarnwel::system {

// What callers ask for most; other failures are told apart by their Number.
inline constexpr ErrorKind ErrNotFound{"no such file or directory"};
inline constexpr ErrorKind ErrExists{"file exists"};
inline constexpr ErrorKind ErrNotAllowed{"permission denied"};
inline constexpr ErrorKind ErrAddressInUse{"address already in use"};

struct Failure : ErrorFields {
    explicit Failure(int number) : Number(number) {}
    int Number;  // ENOSPC and the like
};

// "open /etc/x: permission denied" from "open /etc/x" and an errno; found again by kind and with
// As<Failure>.
Error Failed(std::string_view what, int number);

}  // namespace tarnwel::system
