#pragma once

#include <algorithm>
#include <map>
#include <ranges>
#include <type_traits>

namespace tarnwel {

// Where places are short, a newcomer takes one from whoever holds the most: so a flood displaces
// only itself.

template <class All>
struct LargestHolder {
    std::ranges::iterator_t<All> Oldest;  // of what he has; the end if nobody has anything
    size_t Count = 0;
};

// `all` begins with the oldest, and `holderOf` names the holder of each.
template <class All, class HolderOf>
LargestHolder<All> FindLargestHolder(All& all, HolderOf holderOf) {
    std::map<std::decay_t<decltype(holderOf(*all.begin()))>, size_t> counts;
    size_t most = 0;
    for (auto& one : all) most = std::max(most, ++counts[holderOf(one)]);
    return {std::ranges::find_if(all, [&](auto& one) { return counts[holderOf(one)] == most; }),
            most};
}

// The one of `all` that gives way to `newcomer`; the end if none does, since he has as many as
// anybody. Who has none always finds a place.
template <class All, class HolderOf, class Holder>
std::ranges::iterator_t<All> FindPlaceFor(const Holder& newcomer, All& all, HolderOf holderOf) {
    const size_t own = std::ranges::count(all, newcomer, holderOf);
    const auto largest = FindLargestHolder(all, holderOf);
    return own == 0 || own + 1 < largest.Count ? largest.Oldest : all.end();
}

}  // namespace tarnwel
