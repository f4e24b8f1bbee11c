#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel {

// Shares a slow write, such as that of a whole file with its flushes, among all who wait for it.
// While one write runs, the next callers gather; then one of them writes for all. So a hundred
// changes at once take two writes, not a hundred.
//
// Any thread may call it, with no lock held that `write` or a `change` takes.
class GroupCommit {
public:
    explicit GroupCommit(std::function<Result<void>()> write) : write(std::move(write)) {}

    // Returns the result of a write that began after this call. The caller that writes first makes
    // the `change` of each caller; changes and writes never overlap.
    Result<void> Run(std::function<void()> change = {});

private:
    struct group {
        std::vector<std::function<void()>> changes;
        std::optional<Result<void>> outcome;
    };
    class turn;

    const std::function<Result<void>()> write;
    Mutex mutex;
    Condition ended;
    bool writing GUARDED_BY(mutex) = false;
    std::shared_ptr<group> gathering GUARDED_BY(mutex) = std::make_shared<group>();
};

}  // namespace tarnwel
