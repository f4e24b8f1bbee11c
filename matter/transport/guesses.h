#pragma once

#include <chrono>

#include "base/clock.h"

namespace tarnwel::transport {

// Makes trying out passcodes slow: after 20 wrong ones none is looked at for a minute. So nobody
// gets through all of them in a lifetime, and nobody is locked out for good.
class guesses {
public:
    static constexpr int max = 20;
    static constexpr auto pause = std::chrono::seconds(60);

    bool allowed(MonoTime now) const { return now >= pausedUntil; }
    void right() { count = 0; }

    // True when the pause begins with this one.
    bool wrong(MonoTime now) {
        if (++count < max) return false;
        count = 0;
        pausedUntil = now + pause;
        return true;
    }

private:
    int count = 0;
    MonoTime pausedUntil = MonoTime::min();
};

}  // namespace tarnwel::transport
