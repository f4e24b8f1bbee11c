#include "base/group_commit.h"

#include <utility>

namespace tarnwel {

Result<void> GroupCommit::Run(std::function<void()> change) {
    MutexLock lock(mutex);
    const auto own = gathering;
    if (change) own->changes.push_back(std::move(change));
    lock.Unlock();

    const MutexLock turn(writing);
    if (own->outcome) return *own->outcome;
    lock.Lock();
    gathering = std::make_shared<group>();
    lock.Unlock();
    for (const auto& make : own->changes) make();
    own->outcome = write();
    return *own->outcome;
}

}  // namespace tarnwel
