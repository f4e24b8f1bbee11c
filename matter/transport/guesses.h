#pragma once

#include <algorithm>
#include <chrono>
#include <deque>
#include <string>

#include "base/clock.h"

namespace tarnwel::transport {

// Makes trying out passcodes slow: of one device so many wrong ones are looked at in five minutes,
// and of all together five times as many. So nobody gets through all of them in a lifetime, and a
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

    // It counts as wrong until it turns out to be right.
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
