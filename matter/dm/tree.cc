#include "matter/dm/tree.h"

#include <algorithm>

namespace tarnwel::dm {

namespace {

constexpr size_t keptEvents = 256;

}  // namespace

uint64_t epochOf(Clock& clock) {
    const auto now = clock.Now().Wall.time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

void tree::Changed(uint16_t endpoint, uint32_t cluster, std::span<const uint32_t> attributes) {
    {
        MutexLock lock(mutex);
        const auto version = versions.find({endpoint, cluster});
        if (version == versions.end()) return;  // the endpoint is gone
        version->second++;
    }
    std::vector<Change> changes;
    for (const auto attribute : attributes) changes.push_back({{endpoint, cluster, attribute}});
    tell(changes);
}

uint64_t tree::Emit(Event event) {
    event.Epoch = epochOf(clock);
    {
        MutexLock lock(mutex);
        event.Number = nextEvent++;
        if (events.size() == keptEvents) events.pop_front();
        events.push_back(event);
    }
    tell({{{event.Endpoint, event.Cluster, 0}, &event}});
    return event.Number;
}

void tree::tell(const std::vector<Change>& changes) {
    std::vector<std::shared_ptr<const std::function<void(const Change&)>>> told;
    {
        MutexLock lock(mutex);
        for (const auto& [number, watcher] : watchers) told.push_back(watcher);
    }
    for (const auto& change : changes) {
        for (const auto& watcher : told) (*watcher)(change);
    }
}

EndpointRef tree::Find(uint16_t id) {
    const auto found = std::lower_bound(
        endpoints.begin(), endpoints.end(), id,
        [](const auto& endpoint, uint16_t wanted) { return endpoint->ID < wanted; });
    return found != endpoints.end() && (*found)->ID == id ? *found : nullptr;
}

std::vector<uint16_t> tree::Holders(uint16_t id) {
    if (id == 0) return {};
    std::vector<uint16_t> holders{0};
    for (auto part = Find(id); part->Parent != 0; part = Find(part->Parent)) {
        holders.push_back(part->Parent);
    }
    return holders;
}

}  // namespace tarnwel::dm
