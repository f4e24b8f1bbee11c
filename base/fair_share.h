#pragma once

#include <algorithm>
#include <map>
#include <ranges>
#include <type_traits>

namespace tarnwel {

// When places run out, a newcomer takes one from the client that holds the most. So a flood
// displaces only itself.

template <class All>
struct LargestHolder {
    std::ranges::iterator_t<All> Oldest;  // the holder's oldest item; the end if `all` is empty
    size_t Count = 0;
};

// `all` is in order, the oldest first. `holderOf` returns the holder of an item.
template <class All, class HolderOf>
LargestHolder<All> FindLargestHolder(All& all, HolderOf holderOf) {
    std::map<std::decay_t<decltype(holderOf(*all.begin()))>, size_t> counts;
    size_t most = 0;
    for (auto& one : all) most = std::max(most, ++counts[holderOf(one)]);
    return {std::ranges::find_if(all, [&](auto& one) { return counts[holderOf(one)] == most; }),
            most};
}

// The item that makes room for `newcomer`: the oldest one of a client that still holds as many as
// `newcomer` afterwards. The end if there is none, so nobody loses its only item.
template <class All, class HolderOf, class Holder>
std::ranges::iterator_t<All> FindPlaceFor(const Holder& newcomer, All& all, HolderOf holderOf) {
    const size_t own = std::ranges::count(all, newcomer, holderOf);
    const auto largest = FindLargestHolder(all, holderOf);
    return own + 1 < largest.Count ? largest.Oldest : all.end();
}

}  // namespace tarnwel
