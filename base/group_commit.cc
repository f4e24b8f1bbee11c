#include "base/group_commit.h"

#include <utility>

namespace tarnwel {

class GroupCommit::turn {
public:
    explicit turn(GroupCommit& of) REQUIRES(of.mutex) : of(of) { of.writing = true; }
    ~turn() {
        const MutexLock lock(of.mutex);
        of.writing = false;
        of.ended.NotifyAll();
    }
    turn(const turn&) = delete;
    turn& operator=(const turn&) = delete;

private:
    GroupCommit& of;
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
    const turn mine(*this);
    lock.Unlock();
    for (const auto& make : own->changes) make();
    auto outcome = write();
    const MutexLock again(mutex);
    own->outcome = outcome;
    return outcome;
}

}  // namespace tarnwel
