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

// Those whose write has ended don't wait for the next one to hear of it: else whoever comes back
// with another change would begin that alone, ahead of them.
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
