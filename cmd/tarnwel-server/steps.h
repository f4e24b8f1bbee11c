#pragma once

#include <functional>
#include <vector>

#include "base/log.h"
#include "base/result.h"

namespace tarnwel {

// Ends what a step of the start began.
using undo = std::function<void()>;

// One step of the start. It gives nothing when there is nothing to end; when it fails it has ended
// everything itself.
struct step {
    const char* Name;
    std::function<Result<undo>()> Start;
};

// Takes the steps in their order, then does the work. Whatever way that ends, everything that began
// is ended in reverse.
Result<void> runSteps(const std::vector<step>& steps, const std::function<Result<void>()>& work,
                      const Logf& logf);

}  // namespace tarnwel
