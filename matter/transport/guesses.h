#pragma once

#include <algorithm>
#include <chrono>
#include <deque>
#include <string>

#include "base/clock.h"

namespace tarnwel::transport {

// Limits attempts with wrong passcodes: a few for each device in five minutes, and five times as
// many for all devices together. So trying all passcodes takes longer than a lifetime, and a
// stranger who tries doesn't keep the owner out.
class guesses {
public:
    static constexpr size_t maxPerDevice = 20;
    static constexpr size_t max = 100;
    static constexpr auto window = std::chrono::minutes(5);

    bool allowed(const std::string& from, MonoTime now) {
        while (!recent.empty() && now - recent.front().at >= window) recent.pop_front();
        return recent.size() < max && countOf(from) < maxPerDevice;
    }

    // The attempt counts as wrong until `right` is called.
    void add(const std::string& from, MonoTime now) { recent.push_back({now, from}); }
    void right(const std::string& from) {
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

}  // namespace tarnwel::transport
