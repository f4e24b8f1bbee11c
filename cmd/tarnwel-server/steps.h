#pragma once

#include <functional>
#include <vector>

#include "base/log.h"
#include "base/result.h"

namespace tarnwel {

// Ends everything that a step of the start began.
using undo = std::function<void()>;

// One step of the start. It returns an empty undo when there is nothing to end. A failed step has
// already cleaned up.
struct step {
    const char* Name;
    std::function<Result<undo>()> Start;
};

// Takes the steps in order, then does the work. Afterwards, even after a failure, it calls the
// undos in reverse order.
Result<void> runSteps(const std::vector<step>& steps, const std::function<Result<void>()>& work,
                      const Logf& logf);

}  // namespace tarnwel
