#include "base/group_commit.h"

#include <utility>

namespace tarnwel {

// One write. Even if it throws, its group gets an outcome: otherwise the next caller would repeat
// the changes of others, who have gone by then.
class GroupCommit::turn {
public:
    turn(GroupCommit& of, group& own) REQUIRES(of.mutex) : of(of), own(own) { of.writing = true; }
    ~turn() {
        const MutexLock lock(of.mutex);
        own.outcome = std::move(outcome);
        of.writing = false;
        of.ended.NotifyAll();
    }
    turn(const turn&) = delete;
    turn& operator=(const turn&) = delete;

    Result<void> outcome = Error("the write failed unexpectedly");

private:
    GroupCommit& of;
    group& own;
};

// A caller returns as soon as its own write has ended, even if the next one has begun. Otherwise
// the first caller to come back with another change would have it written alone, ahead of the
// others.
Result<void> GroupCommit::Run(std::function<void()> change) {
    MutexLock lock(mutex);
    const auto own = gathering;
    if (change) own->changes.push_back(std::move(change));
    ended.Wait(mutex, [&]() REQUIRES(mutex) { return own->outcome || !writing; });
    if (own->outcome) return *own->outcome;

    gathering = std::make_shared<group>();
    turn mine(*this, *own);
    lock.Unlock();
    for (const auto& make : own->changes) make();
    mine.outcome = write();
    return mine.outcome;
}

}  // namespace tarnwel
