#pragma once

#include <algorithm>
#include <functional>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "matter/dm/cluster.h"

namespace tarnwel::cluster {

// Attributes that have changed, each once, in the order of their first change.
class Changes {
public:
    void Add(uint32_t attribute) {
        if (std::ranges::find(list, attribute) == list.end()) list.push_back(attribute);
    }
    const std::vector<uint32_t>& List() const { return list; }

private:
    std::vector<uint32_t> list;
};

// A cluster that changes by itself and tells its subscribers: `Subscribers().Changed({OnTime})`,
// with `mutex` released.
class Reporting : public dm::Cluster {
public:
    void Bind(const dm::Notifier& to) override {
        const MutexLock lock(mutex);
        notifier = to;
    }

protected:
    dm::Notifier Subscribers() const EXCLUDES(mutex) {
        const MutexLock lock(mutex);
        return notifier;
    }

    // Reports all changes at once, if there are any.
    void Announce(const Changes& changes) const {
        if (!changes.List().empty()) Subscribers().Changed(changes.List());
    }

    // Stores the new value of an attribute that `mutex` guards. Reports it and returns true if it
    // differs from the old one.
    template <class Self, class T>
    bool Store(uint32_t attribute, T Self::*member, std::type_identity_t<T> next) EXCLUDES(mutex) {
        {
            const MutexLock lock(mutex);
            if (std::exchange(static_cast<Self*>(this)->*member, next) == next) return false;
        }
        Subscribers().Changed({attribute});
        return true;
    }

    mutable Mutex mutex;  // for the cluster's own state too

private:
    dm::Notifier notifier GUARDED_BY(mutex);
};

// The timer of a cluster that counts or moves in steps. All calls are made under the cluster's
// mutex; the function takes it too and begins with Take.
class StepTimer {
public:
    StepTimer(Clock& clock, std::function<void()> step)
        : clock(clock), timer(clock, std::move(step)) {}

    void Start(Duration after) {
        due = clock.Now().Mono + after;
        timer.SetAt(*due);
    }
    void Stop() {
        due.reset();
        timer.Stop();
    }
    bool Pending() const { return due.has_value(); }

    // Whether this step counts. A step that was due when the timer was stopped or restarted
    // doesn't.
    bool Take() {
        if (!due || clock.Now().Mono < *due) return false;
        due.reset();
        return true;
    }

private:
    Clock& clock;
    std::optional<MonoTime> due;
    Timer timer;
};

}  // namespace tarnwel::cluster
