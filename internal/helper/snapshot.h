#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "internal/helper/counts.h"
#include "internal/helper/state.h"

namespace tarnwel::helper {

// A timer that runs.
struct Running {
    int Timer = 0;
    std::string Label;
    int64_t Seconds = 0;  // the whole run
    int64_t Left = 0;
    WallTime Deadline;
    // The same by the monotonic clock, unless the run began before a restart. Whoever sets the wall
    // clock moves Deadline, and not this.
    std::optional<MonoTime> Due;

    // For a bar that shows how far it is.
    int64_t Total() const { return Left > Seconds ? Left : Seconds; }
    int64_t Done() const { return Total() - Left; }
};

// What others may see of the helper: no tokens and no location.
struct Snapshot {
    helper::State State;
    helper::Counts Counts;
    std::vector<helper::Running> Running;  // the next to end first
    std::vector<int> Showing;              // alerts
    std::map<int, bool> InRange;           // date ranges
};

void Describe(json::Fields& fields, Counts& counts);
void Describe(json::Fields& fields, Running& running);
void Describe(json::Fields& fields, Snapshot& snapshot);

}  // namespace tarnwel::helper
