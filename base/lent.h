#pragma once

#include <memory>
#include <utility>

#include "base/mutex.h"

namespace tarnwel {

// Lets others call an object that may be destroyed before they are. The owner first takes it back,
// which waits until no call uses it:
//
//     Lent<Watcher> self{*this};      // in the object
//     watch([watcher = self.Get()] {  // a callback that may come later
//         if (const auto live = watcher.lock()) live->Look();
//     });
//
// Lock the result of Get only for the length of a call, and never in a call that takes the object
// back.
template <class T>
class Lent {
public:
    explicit Lent(T& object)
        : use(std::make_shared<state>()), lent(&object, [use = use](T*) {
              const MutexLock lock(use->mutex);
              use->over = true;
              use->ended.NotifyAll();
          }) {}
    ~Lent() { TakeBack(); }
    Lent(const Lent&) = delete;
    Lent& operator=(const Lent&) = delete;

    std::weak_ptr<T> Get() const {
        const MutexLock lock(use->mutex);
        return lent;
    }

    void TakeBack() {
        MutexLock lock(use->mutex);
        auto last = std::move(lent);
        lock.Unlock();
        last.reset();
        lock.Lock();
        use->ended.Wait(use->mutex, [&]() REQUIRES(use->mutex) { return use->over; });
    }

private:
    struct state {
        Mutex mutex;
        Condition ended;
        bool over GUARDED_BY(mutex) = false;
    };
    const std::shared_ptr<state> use;
    std::shared_ptr<T> lent;  // guarded by the mutex of `use`
};

}  // namespace tarnwel
