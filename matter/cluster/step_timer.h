#pragma once

#include <functional>
#include <optional>
#include <utility>

#include "base/clock.h"

namespace tarnwel::cluster {

// The timer of a cluster that counts or moves in steps. All calls are made under the cluster's
// mutex; the function takes it too and begins with Take.
class StepTimer {
public:
    StepTimer(Clock& clock, std::function<void()> step)
        : clock(clock), timer(clock, std::move(step)) {}

    void Start(Duration after) {
        due = clock.Now().Mono + after;
        timer.SetAt(*due);
    }
    void Stop() {
        due.reset();
        timer.Stop();
    }
    bool Pending() const { return due.has_value(); }

    // Whether this step counts. A step that was due when the timer was stopped or restarted
    // doesn't.
    bool Take() {
        if (!due || clock.Now().Mono < *due) return false;
        due.reset();
        return true;
    }

private:
    Clock& clock;
    std::optional<MonoTime> due;
    Timer timer;
};

}  // namespace tarnwel::cluster
