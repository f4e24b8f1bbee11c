/*
 * Runs a list of start steps and then the work, and leaves the undos to a local object's
 * destructor, so failed steps, failed work and a normal end all leave the same way.
 */
#include "cmd/tarnwel-server/steps.h"

#include "base/thread.h"

namespace tarnwel {
namespace {

struct begun {
    struct item {
        const char* Name;
        undo End;
    };
    const Logf& logf;
    std::vector<item> items;

    // A failing undo must not keep the others from running.
    ~begun() {
        for (; !items.empty(); items.pop_back()) {
            if (items.back().End) RunCaught(logf, items.back().Name, items.back().End);
        }
    }
};

}  // namespace

Result<void> runSteps(const std::vector<step>& steps, const std::function<Result<void>()>& work,
                      const Logf& logf) {
    begun begun{logf, {}};
    for (const auto& step : steps) {
        TRY(auto end, step.Start());
        begun.items.push_back({step.Name, std::move(end)});
    }
    // The result is made before begun's destructor runs the undos.
    return work();
}

}  // namespace tarnwel
