#pragma once

#include <deque>
#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "matter/dm/node.h"

namespace tarnwel::dm {

inline constexpr uint32_t descriptorID = 0x001D;
inline constexpr uint32_t partsList = 0x0003;

uint64_t epochOf(Clock& clock);  // milliseconds since 1970

// The node's contents. Notifiers reach them only while the node exists.
class tree {
public:
    tree(Clock& clock, uint64_t nextEvent) : clock(clock), nextEvent(nextEvent) {}

    void Changed(uint16_t endpoint, uint32_t cluster, std::span<const uint32_t> attributes);
    uint64_t Emit(Event event);

    EndpointRef Find(uint16_t id) REQUIRES(mutex);
    // The endpoints whose list of parts names this one: the root, which may not have joined yet,
    // and the endpoints that it is part of.
    std::vector<uint16_t> Holders(uint16_t id) REQUIRES(mutex);

    Clock& clock;
    Mutex mutex;
    std::vector<EndpointRef> endpoints GUARDED_BY(mutex);  // by ascending id
    std::map<std::pair<uint16_t, uint32_t>, uint32_t> versions GUARDED_BY(mutex);
    std::map<uint16_t, std::set<uint16_t>> parts GUARDED_BY(mutex);  // of each holder
    std::map<int, std::shared_ptr<const std::function<void(const Change&)>>> watchers
        GUARDED_BY(mutex);
    int nextWatcher GUARDED_BY(mutex) = 0;
    std::deque<Event> events GUARDED_BY(mutex);
    uint64_t nextEvent GUARDED_BY(mutex);

private:
    void tell(const std::vector<Change>& changes);
};

std::shared_ptr<Cluster> newDescriptor(std::weak_ptr<tree> node, uint16_t endpoint);

}  // namespace tarnwel::dm
