#pragma once

#include "internal/snapshot/snapshot.h"

namespace tarnwel::snapshot {

inline constexpr std::string_view helperFormat = "tarnwel-helper-snapshot";
inline constexpr size_t maxFiles = 1024;
inline constexpr size_t maxMegabytes = 16;
inline constexpr size_t maxOctets = maxMegabytes << 20;  // for all files together

// Every snapshot is checked with this before any use, wherever it comes from.
Result<void> check(const Snapshot& snapshot);

}  // namespace tarnwel::snapshot
