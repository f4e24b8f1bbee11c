#pragma once

#include <algorithm>
#include <vector>

#include "base/mutex.h"
#include "matter/dm/cluster.h"

namespace tarnwel::cluster {

// Attributes that have changed, each once, in the order of their first change.
class Changes {
public:
    void Add(uint32_t attribute) {
        if (std::find(list.begin(), list.end(), attribute) == list.end()) list.push_back(attribute);
    }
    const std::vector<uint32_t>& List() const { return list; }

private:
    std::vector<uint32_t> list;
};

// A cluster that changes by itself and tells its subscribers: `Subscribers().Changed({OnTime})`,
// with none of its locks held.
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

    // Reports all changes at once, if there are any.
    void Announce(const Changes& changes) const {
        if (!changes.List().empty()) Subscribers().Changed(changes.List());
    }

private:
    mutable Mutex binding;
    dm::Notifier notifier GUARDED_BY(binding);
};

}  // namespace tarnwel::cluster
