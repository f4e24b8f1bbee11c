#include "matter/dm/node.h"

#include <algorithm>

#include "base/text.h"
#include "matter/dm/tree.h"

namespace tarnwel::dm {

namespace {

uint32_t idOf(const std::shared_ptr<Cluster>& cluster) { return cluster->Info().ID; }

// Sorts the endpoint's clusters, and refuses what no controller could make sense of.
Result<void> arrange(Endpoint& endpoint) {
    auto& clusters = endpoint.Clusters;
    std::ranges::stable_sort(clusters, {}, idOf);
    for (size_t i = 0; i < clusters.size(); i++) {
        const uint32_t id = idOf(clusters[i]);
        if (i > 0 && idOf(clusters[i - 1]) == id) {
            return Errorf(
                "dm: endpoint {}: cluster {:#x} twice (the Descriptor is added for "
                "you)",
                endpoint.ID, id);
        }
        const auto& info = clusters[i]->Info();
        for (const auto& attr : info.Attributes) {
            if (IsGlobal(attr.ID)) {
                return Errorf("dm: endpoint {} cluster {:#x} lists global attribute {:#x}",
                              endpoint.ID, id, attr.ID);
            }
        }
    }
    return {};
}

void announceParts(tree& node, const std::vector<uint16_t>& holders) {
    const uint32_t changed[] = {partsList};
    for (const auto holder : holders) node.Changed(holder, descriptorID, changed);
}

}  // namespace

Cluster* Endpoint::Cluster(uint32_t id) const {
    const auto found = std::ranges::lower_bound(Clusters, id, {}, idOf);
    return found != Clusters.end() && idOf(*found) == id ? found->get() : nullptr;
}

std::string Path::String() const { return Format("{}/{:#x}/{:#x}", Endpoint, Cluster, Attribute); }

Node::Node(Clock& clock, crypto::Random& random, std::optional<uint64_t> firstEvent)
    : random(random), state(std::make_shared<tree>(clock, firstEvent.value_or(epochOf(clock)))) {}

Node::~Node() = default;

Result<void> Node::AddEndpoint(dm::Endpoint endpoint) {
    const uint16_t id = endpoint.ID;
    if (id == 0xFFFF) return Error("dm: endpoint 0xFFFF is reserved");
    if (id == 0) endpoint.Parent = 0;
    endpoint.Clusters.push_back(newDescriptor(state, id));
    TRY(arrange(endpoint));
    const auto added = std::make_shared<const dm::Endpoint>(std::move(endpoint));

    std::vector<uint16_t> holders;
    {
        MutexLock lock(state->mutex);
        if (state->Find(id)) return Errorf("dm: endpoint {} exists", id);
        if (added->Parent != 0 && !state->Find(added->Parent)) {
            return Errorf("dm: endpoint {}: no parent endpoint {}", id, added->Parent);
        }
        auto& all = state->endpoints;
        all.insert(std::ranges::find_if(all, [&](const auto& other) { return other->ID > id; }),
                   added);
        for (const auto& cluster : added->Clusters) {
            state->versions[{id, idOf(cluster)}] = static_cast<uint32_t>(random.Number());
        }
        holders = state->Holders(id);
        for (const auto holder : holders) state->parts[holder].insert(id);
    }
    for (const auto& cluster : added->Clusters) cluster->Bind(Notifier(state, id, idOf(cluster)));
    announceParts(*state, holders);
    return {};
}

Result<void> Node::RemoveEndpoint(uint16_t id) {
    std::vector<uint16_t> holders;
    EndpointRef removed;
    {
        MutexLock lock(state->mutex);
        removed = state->Find(id);
        if (!removed) return Errorf("dm: no endpoint {}", id);
        auto& all = state->endpoints;
        for (const auto& other : all) {
            if (other->ID != 0 && other->Parent == id) {
                return Errorf("dm: endpoint {} is the parent of {}", id, other->ID);
            }
        }
        holders = state->Holders(id);
        for (const auto holder : holders) state->parts[holder].erase(id);
        all.erase(std::ranges::find(all, removed));
        for (const auto& cluster : removed->Clusters) state->versions.erase({id, idOf(cluster)});
    }
    announceParts(*state, holders);
    return {};
}

EndpointRef Node::Endpoint(uint16_t id) const {
    MutexLock lock(state->mutex);
    return state->Find(id);
}

std::vector<EndpointRef> Node::Endpoints() const {
    MutexLock lock(state->mutex);
    return state->endpoints;
}

uint32_t Node::Version(uint16_t endpoint, uint32_t cluster) const {
    MutexLock lock(state->mutex);
    const auto version = state->versions.find({endpoint, cluster});
    return version == state->versions.end() ? 0 : version->second;
}

std::function<void()> Node::Watch(std::function<void(const Change&)> watcher) {
    MutexLock lock(state->mutex);
    const int number = state->nextWatcher++;
    state->watchers[number] =
        std::make_shared<const std::function<void(const Change&)>>(std::move(watcher));
    return [number, node = std::weak_ptr(state)] {
        const auto live = node.lock();
        if (!live) return;
        std::shared_ptr<const std::function<void(const Change&)>> gone;  // destroyed unlocked
        MutexLock lock(live->mutex);
        const auto found = live->watchers.find(number);
        if (found == live->watchers.end()) return;
        gone = std::move(found->second);
        live->watchers.erase(found);
    };
}

Node::EventList Node::Events(uint64_t from) const {
    MutexLock lock(state->mutex);
    EventList list{.Next = state->nextEvent};
    for (const auto& event : state->events) {
        if (event.Number >= from) list.Events.push_back(event);
    }
    return list;
}

void Node::DropEvents(uint8_t fabric) {
    MutexLock lock(state->mutex);
    std::erase_if(state->events, [&](const Event& event) { return event.FabricIndex == fabric; });
}

}  // namespace tarnwel::dm
