#pragma once

#include <memory>
#include <utility>

#include "base/mutex.h"

namespace tarnwel {

// A value that is replaced as a whole. Readers keep the version they got. Get and Set hold the lock
// only while they copy a pointer, so they may be called with any lock held.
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
        value.swap(other);  // the old value is destroyed after the lock is released
    }

private:
    mutable Mutex mutex;
    std::shared_ptr<const T> value GUARDED_BY(mutex);
};

}  // namespace tarnwel
