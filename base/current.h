#pragma once

#include <memory>
#include <utility>

#include "base/mutex.h"

namespace tarnwel {

// A value that is replaced whole. Readers keep what they got, and nobody waits for longer than a
// pointer takes to be copied: so it may be read and set with any lock held.
template <class T>
class Current {
public:
    explicit Current(T value = {}) : value(std::make_shared<const T>(std::move(value))) {}

    std::shared_ptr<const T> Get() const {
        const MutexLock lock(mutex);
        return value;
    }

    void Set(T next) {
        auto other = std::make_shared<const T>(std::move(next));
        const MutexLock lock(mutex);
        value.swap(other);  // the old one goes after the lock
    }

private:
    mutable Mutex mutex;
    std::shared_ptr<const T> value GUARDED_BY(mutex);
};

}  // namespace tarnwel
