#pragma once

#include <utility>

namespace tarnwel::helper {

// Makes a switch or a contact show what the state says. Controllers and other threads may change
// either at any moment, and clusters are never touched with the helper's mutex held: so this looks
// again after each change, and whoever comes last leaves both in step.
//
//     settle([&] { return isRunning(n); },
//            [&] { return start.On(); }, [&](bool on) { start.Set(on); });
template <class Wanted, class Shown, class Set>
void settle(const Wanted& wanted, const Shown& shown, const Set& set) {
    for (bool next = wanted(); shown() != next; next = wanted()) set(next);
}

}  // namespace tarnwel::helper
