/*
 * Finds form values by walking the pairs in the order given, so repeated names keep their order.
 * Get returns "" for a missing name and for an empty value alike; Has tells them apart.
 */
#include "internal/cards/submitted.h"

#include <algorithm>

namespace tarnwel::cards {

bool Submitted::Has(std::string_view name) const {
    return std::ranges::find(pairs, name, &Pair::first) != pairs.end();
}

std::string Submitted::Get(std::string_view name) const {
    const auto found = std::ranges::find(pairs, name, &Pair::first);
    return found == pairs.end() ? "" : found->second;
}

std::vector<std::string> Submitted::All(std::string_view name) const {
    std::vector<std::string> values;
    for (const auto& [key, value] : pairs) {
        if (key == name) values.push_back(value);
    }
    return values;
}

}  // namespace tarnwel::cards
