#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string_view>

namespace tarnwel::update {

using Version = std::array<uint64_t, 3>;

// Parses "1.0.359"; nothing for any other form.
std::optional<Version> Parse(std::string_view text);

// Whether both are versions and `other` is the higher one.
bool Newer(std::string_view current, std::string_view other);

}  // namespace tarnwel::update
