#include "internal/update/version.h"

#include "base/text.h"

namespace tarnwel::update {

std::optional<Version> Parse(std::string_view text) {
    const auto parts = Split(Trim(text), '.');
    Version version{};
    if (parts.size() != version.size()) return std::nullopt;
    for (size_t i = 0; i < parts.size(); i++) {
        const auto number = ParseNumber<uint64_t>(parts[i]);
        if (!number || std::to_string(*number) != parts[i]) return std::nullopt;  // 01
        version[i] = *number;
    }
    return version;
}

bool Newer(std::string_view current, std::string_view other) {
    const auto mine = Parse(current);
    const auto theirs = Parse(other);
    return mine && theirs && *theirs > *mine;
}

}  // namespace tarnwel::update
