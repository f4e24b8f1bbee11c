#pragma once

#include "base/mutex.h"
#include "matter/dm/cluster.h"

namespace tarnwel::cluster {

// A cluster that changes by itself, and tells its subscribers: `Subscribers().Changed({OnTime})`,
// with no lock of its own held.
class Reporting : public dm::Cluster {
public:
    void Bind(const dm::Notifier& to) override {
        const MutexLock lock(binding);
        notifier = to;
    }

protected:
    dm::Notifier Subscribers() const {
        const MutexLock lock(binding);
        return notifier;
    }

private:
    mutable Mutex binding;
    dm::Notifier notifier GUARDED_BY(binding);
};

}  // namespace tarnwel::cluster
