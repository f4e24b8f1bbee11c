#pragma once

#include <algorithm>
#include <utility>

#include "base/clock.h"

namespace tarnwel {

// Delays between tries. Each is twice the one before, up to a limit.
//
//     Backoff backoff({.First = 5s, .Max = 5min, .ResetAfter = 10min});
//     do {
//         began = clock.Now().Mono;
//         listen(context);
//     } while (Sleep(context, backoff.Next(clock.Now().Mono - began)));
class Backoff {
public:
    struct Rule {
        Duration First;
        Duration Max;
        Duration ResetAfter = Duration::max();  // a session longer than this was a success
    };

    explicit Backoff(const Rule& rule) : rule(rule), delay(rule.First) {}

    // The delay after a try that took `lasted`.
    Duration Next(Duration lasted = {}) {
        if (lasted > rule.ResetAfter) Reset();
        return std::exchange(delay, std::min(2 * delay, rule.Max));
    }

    void Reset() { delay = rule.First; }

private:
    Rule rule;
    Duration delay;
};

}  // namespace tarnwel
