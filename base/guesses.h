#pragma once

#include <algorithm>
#include <chrono>
#include <deque>
#include <string>

#include "base/clock.h"

namespace tarnwel {

// Limits attempts with wrong setup codes: a few for each device in five minutes, and five times as
// many for all devices together. So trying all codes takes longer than a lifetime, and a stranger
// who tries doesn't keep the owner out.
//
// Not thread-safe.
class Guesses {
public:
    static constexpr size_t MaxPerDevice = 20;
    static constexpr size_t Max = 100;
    static constexpr auto Window = std::chrono::minutes(5);

    bool Allowed(const std::string& from, MonoTime now) {
        while (!recent.empty() && now - recent.front().at >= Window) recent.pop_front();
        return recent.size() < Max && countOf(from) < MaxPerDevice;
    }

    // The attempt counts as wrong until `Right` is called.
    void Add(const std::string& from, MonoTime now) { recent.push_back({now, from}); }
    void Right(const std::string& from) {
        std::erase_if(recent, [&](const guess& one) { return one.from == from; });
    }

private:
    struct guess {
        MonoTime at;
        std::string from;  // the device
    };

    size_t countOf(const std::string& from) const {
        return std::ranges::count(recent, from, &guess::from);
    }

    std::deque<guess> recent;
};

}  // namespace tarnwel
