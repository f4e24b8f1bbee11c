#pragma once

#include <algorithm>
#include <cstdint>
#include <deque>
#include <memory>
#include <optional>

#include "base/context.h"
#include "base/mutex.h"
#include "base/result.h"

namespace tarnwel {

// A lock for work that waits for the network or a device: unlike the wait for a mutex, that for a
// turn ends with its context. Turns come in the order in which they were asked for.
//
//     TRY(const auto mine, turns.Take(context));  // until the end of the block
class Turns {
    struct release {
        void operator()(Turns* turns) const { turns->next(); }
    };

public:
    using Turn = std::unique_ptr<Turns, release>;

    // Fails with the context's cause, also when the turn is free but the context has ended.
    Result<Turn> Take(const Context& context) {
        const MutexLock lock(mutex);
        const auto ticket = ++tickets;
        line.push_back(ticket);
        const auto isMine = [&]() REQUIRES(mutex) { return line.front() == ticket; };
        if (!context.Ended() && changed.Wait(context, mutex, isMine)) return Turn(this);
        std::erase(line, ticket);
        changed.NotifyAll();
        return context.Cause();
    }

    // The turn if nobody has it; never waits.
    std::optional<Turn> TryTake() {
        const MutexLock lock(mutex);
        if (!line.empty()) return std::nullopt;
        line.push_back(++tickets);
        return Turn(this);
    }

private:
    void next() {
        const MutexLock lock(mutex);
        line.pop_front();
        changed.NotifyAll();
    }

    Mutex mutex;
    Condition changed;
    uint64_t tickets GUARDED_BY(mutex) = 0;
    std::deque<uint64_t> line GUARDED_BY(mutex);  // who has the turn, and behind it who waits
};

}  // namespace tarnwel
