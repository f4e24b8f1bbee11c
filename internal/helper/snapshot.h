#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "internal/helper/counts.h"
#include "internal/helper/state.h"

namespace tarnwel::helper {

// A running timer.
struct Running {
    int Timer = 0;
    std::string Label;
    int64_t Seconds = 0;  // the length of the whole run
    int64_t Left = 0;
    WallTime Deadline;
    // The same on the monotonic clock, unless the run began before a restart. Setting the wall
    // clock changes Deadline, but not this.
    std::optional<MonoTime> Due;

    // The length of a progress bar.
    int64_t Total() const { return Left > Seconds ? Left : Seconds; }
    int64_t Done() const { return Total() - Left; }
};

// The helper's public state: it has no tokens and no location.
struct Snapshot {
    helper::State State;
    helper::Counts Counts;
    std::vector<helper::Running> Running;  // the first to end comes first
    std::vector<int> Showing;              // alerts
    std::map<int, bool> InRange;           // date ranges
};

void Describe(json::Fields& fields, Counts& counts);
void Describe(json::Fields& fields, Running& running);
void Describe(json::Fields& fields, Snapshot& snapshot);

}  // namespace tarnwel::helper
