/*
 * Keeps a node's endpoints, the data version of each cluster, the recent events and the watchers
 * in one tree behind one mutex. The node owns the tree, while notifiers, Descriptors and the
 * functions that cancel a watcher hold weak pointers and so may outlive it. Reports come in
 * through a notifier, or from the node itself when an endpoint joins or leaves. The tree updates
 * its state under the lock and calls the watchers after releasing it, so they can call the node in
 * turn.
 */
#include "matter/dm/node.h"

#include <algorithm>
#include <deque>
#include <map>
#include <set>
#include <utility>

#include "base/mutex.h"
#include "base/text.h"

namespace tarnwel::dm {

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
    // An entry exists just while its endpoint is joined. Changed() relies on that to drop reports
    // from clusters that have left.
    std::map<std::pair<uint16_t, uint32_t>, uint32_t> versions GUARDED_BY(mutex);
    std::map<uint16_t, std::set<uint16_t>> parts GUARDED_BY(mutex);  // of each holder
    // Shared pointers let tell() copy the list under the lock and keep a watcher alive when it is
    // cancelled during its call.
    std::map<int, std::shared_ptr<const std::function<void(const Change&)>>> watchers
        GUARDED_BY(mutex);
    int nextWatcher GUARDED_BY(mutex) = 0;
    std::deque<Event> events GUARDED_BY(mutex);
    uint64_t nextEvent GUARDED_BY(mutex);

private:
    void tell(const std::vector<Change>& changes);
};

namespace {

constexpr uint32_t descriptorID = 0x001D;
constexpr uint32_t partsList = 0x0003;
constexpr size_t keptEvents = 256;

// Milliseconds since 1970.
uint64_t epochOf(Clock& clock) {
    const auto now = clock.Now().Wall.time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

// Serves as the key for both the sort in arrange() and the search in Endpoint::Cluster(), so the
// two agree on the order.
uint32_t idOf(const std::shared_ptr<Cluster>& cluster) { return cluster->Info().ID; }

// Sorts the endpoint's clusters, and refuses what no controller could make sense of.
Result<void> arrange(Endpoint& endpoint) {
    auto& clusters = endpoint.Clusters;
    // Sorting puts equal ids side by side, so comparing each with the one before finds every
    // duplicate. A caller's own 0x1d ends up next to the added one and is refused.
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

// Raises each holder's Descriptor version by one and tells the watchers. The caller must have
// released the mutex, since Changed() takes it. A root that hasn't joined has no version entry and
// is passed over.
void announceParts(tree& node, const std::vector<uint16_t>& holders) {
    const uint32_t changed[] = {partsList};
    for (const auto holder : holders) node.Changed(holder, descriptorID, changed);
}

// Describes an endpoint's device types, clusters and parts to controllers.
class descriptor : public Cluster {
public:
    descriptor(std::weak_ptr<tree> node, uint16_t endpoint)
        : node(std::move(node)), endpoint(endpoint) {}

    const dm::Info& Info() const override {
        static const dm::Info info{
            .ID = descriptorID,
            .Revision = 2,
            .Attributes = {{.ID = deviceTypeList, .List = true},
                           {.ID = serverList, .List = true},
                           {.ID = clientList, .List = true},
                           {.ID = partsList, .List = true}},
        };
        return info;
    }

    Result<void> Read(const Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override {
        // Someone may still hold this cluster after its endpoint or node has gone, so both are
        // looked up anew on each read.
        const auto live = node.lock();
        if (!live) return im::Status::UnsupportedEndpoint;
        MutexLock lock(live->mutex);
        const auto self = live->Find(endpoint);
        if (!self) return im::Status::UnsupportedEndpoint;
        if (attribute > partsList) return im::Status::UnsupportedAttribute;

        to.StartArray(tag);
        if (attribute == deviceTypeList) writeDeviceTypes(to, *self);
        if (attribute == serverList) {
            // The list includes the Descriptor itself, since AddEndpoint() puts it among the
            // clusters.
            for (const auto& cluster : self->Clusters) to.Uint(tlv::Anonymous, cluster->Info().ID);
        }
        if (attribute == clientList) {
            for (const auto cluster : self->ClientClusters) to.Uint(tlv::Anonymous, cluster);
        }
        if (attribute == partsList) {
            // operator[] may insert an empty set for an endpoint without parts, so even this read
            // needs the lock.
            for (const auto part : live->parts[endpoint]) to.Uint(tlv::Anonymous, part);
        }
        to.End();
        return {};
    }

private:
    static constexpr uint32_t deviceTypeList = 0x0000;
    static constexpr uint32_t serverList = 0x0001;
    static constexpr uint32_t clientList = 0x0002;

    static void writeDeviceTypes(tlv::Writer& to, const Endpoint& endpoint) {
        for (const auto& type : endpoint.DeviceTypes) {
            to.StartStruct();
            to.Uint(0, type.ID);
            to.Uint(1, type.Revision);
            to.End();
        }
    }

    // Weak because the tree owns the endpoint and the endpoint owns this cluster; a shared pointer
    // would close a cycle that is never freed.
    const std::weak_ptr<tree> node;
    const uint16_t endpoint;
};

}  // namespace

// Raises the version once per call, however many attributes are named, and then tells the watchers
// about each attribute. The version rises first, so a watcher that asks for it sees the new one.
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
    // The time is read before the lock is taken, so with several threads the times needn't ascend
    // along with the numbers.
    event.Epoch = epochOf(clock);
    {
        MutexLock lock(mutex);
        // Taking the number and queueing the event under one lock keeps the queue in ascending
        // order.
        event.Number = nextEvent++;
        if (events.size() == keptEvents) events.pop_front();
        events.push_back(event);
    }
    // Points to the local copy, because another thread may push the queued one out during the
    // calls. The attribute 0 has no meaning here: watchers recognise an event by the non-null
    // pointer.
    tell({{{event.Endpoint, event.Cluster, 0}, &event}});
    return event.Number;
}

// Calls the watchers that were registered when it took the lock. One added later misses these
// changes, and one cancelled later still gets them.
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
    const auto found =
        std::ranges::lower_bound(endpoints, id, {}, [](const auto& one) { return one->ID; });
    return found != endpoints.end() && (*found)->ID == id ? *found : nullptr;
}

// Unless id is 0, its endpoint must be in the tree, because the walk uses Find() unchecked. The
// walk ends since a parent joins before its parts and can't leave before them. For 102 in 100 in
// 1, the result is 0, 100, 1.
std::vector<uint16_t> tree::Holders(uint16_t id) {
    if (id == 0) return {};
    std::vector<uint16_t> holders{0};
    for (auto part = Find(id); part->Parent != 0; part = Find(part->Parent)) {
        holders.push_back(part->Parent);
    }
    return holders;
}

Notifier::Notifier(std::weak_ptr<tree> node, uint16_t endpoint, uint32_t cluster)
    : node(std::move(node)), endpoint(endpoint), cluster(cluster) {}

void Notifier::Changed(std::initializer_list<uint32_t> attributes) const {
    Changed(std::span(attributes.begin(), attributes.size()));
}

void Notifier::Changed(std::span<const uint32_t> attributes) const {
    if (const auto live = node.lock()) live->Changed(endpoint, cluster, attributes);
}

uint64_t Notifier::Emit(uint32_t event, Priority priority, const Encoder& data,
                        uint8_t fabric) const {
    const auto live = node.lock();
    if (!live) return 0;
    // The encoder runs before the tree takes its mutex, so it may call the node.
    tlv::Writer to;
    if (data) data(to, tlv::Anonymous);
    return live->Emit({.Endpoint = endpoint,
                       .Cluster = cluster,
                       .ID = event,
                       .Priority = priority,
                       .FabricIndex = fabric,
                       // If a cluster's data is broken, the event is still recorded without it.
                       .Data = to.Finish().value_or(Bytes())});
}

// The binary search needs sorted clusters, so it is reliable once the endpoint has joined. The
// result is owned by the endpoint; keep a reference to that while using it.
Cluster* Endpoint::Cluster(uint32_t id) const {
    const auto found = std::ranges::lower_bound(Clusters, id, {}, idOf);
    return found != Clusters.end() && idOf(*found) == id ? found->get() : nullptr;
}

std::string Path::String() const { return Format("{}/{:#x}/{:#x}", Endpoint, Cluster, Attribute); }

Node::Node(Clock& clock, crypto::Random& random, std::optional<uint64_t> firstEvent)
    : random(random), state(std::make_shared<tree>(clock, firstEvent.value_or(epochOf(clock)))) {}

Node::~Node() = default;

// Checks the endpoint by itself first, then against the tree, and stores it under the same lock as
// that second check, so two threads can't both add one id.
Result<void> Node::AddEndpoint(dm::Endpoint endpoint) {
    const uint16_t id = endpoint.ID;
    if (id == 0xFFFF) return Error("dm: endpoint 0xFFFF is reserved");
    if (id == 0) endpoint.Parent = 0;
    // Added before arrange() so that it is sorted with the others and clashes with a Descriptor
    // from the caller.
    endpoint.Clusters.push_back(std::make_shared<descriptor>(state, id));
    TRY(arrange(endpoint));
    const auto added = std::make_shared<const dm::Endpoint>(std::move(endpoint));

    std::vector<uint16_t> holders;
    {
        MutexLock lock(state->mutex);
        if (state->Find(id)) return Errorf("dm: endpoint {} exists", id);
        // Parent 0 isn't looked up, because the root may join later.
        if (added->Parent != 0 && !state->Find(added->Parent)) {
            return Errorf("dm: endpoint {}: no parent endpoint {}", id, added->Parent);
        }
        auto& all = state->endpoints;
        // Inserting before the first larger id keeps the order that Find() searches by.
        all.insert(std::ranges::find_if(all, [&](const auto& other) { return other->ID > id; }),
                   added);
        for (const auto& cluster : added->Clusters) {
            state->versions[{id, idOf(cluster)}] = static_cast<uint32_t>(random.Number());
        }
        // Holders() looks up the endpoint itself, so this has to follow the insertion.
        holders = state->Holders(id);
        for (const auto holder : holders) state->parts[holder].insert(id);
    }
    // Runs unlocked because a cluster may report a change as soon as it is bound. Its version
    // entry already exists, so that report counts.
    for (const auto& cluster : added->Clusters) cluster->Bind(Notifier(state, id, idOf(cluster)));
    announceParts(*state, holders);
    return {};
}

Result<void> Node::RemoveEndpoint(uint16_t id) {
    std::vector<uint16_t> holders;
    // Declared outside the locked block, so if this is the last reference, the clusters are
    // destroyed after the mutex is released.
    EndpointRef removed;
    {
        MutexLock lock(state->mutex);
        removed = state->Find(id);
        if (!removed) return Errorf("dm: no endpoint {}", id);
        auto& all = state->endpoints;
        for (const auto& other : all) {
            // The root's own Parent is 0, so without the first test it would count as its own part
            // and could never be removed.
            if (other->ID != 0 && other->Parent == id) {
                return Errorf("dm: endpoint {} is the parent of {}", id, other->ID);
            }
        }
        // Must come before the endpoint is erased, since Holders() starts from it.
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
    // Numbers come from a counter, so a second call finds no entry and does nothing.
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
    // Next is read under the same lock as the events, so passing it back as `from` continues
    // without repeats. If more than 256 events come in between, the oldest of them are lost.
    EventList list{.Next = state->nextEvent};
    for (const auto& event : state->events) {
        if (event.Number >= from) list.Events.push_back(event);
    }
    return list;
}

void Node::DropEvents(uint8_t fabric) {
    MutexLock lock(state->mutex);
    // Numbers aren't reassigned, so gaps remain. Passing 0 would remove the events that all
    // fabrics may read.
    std::erase_if(state->events, [&](const Event& event) { return event.FabricIndex == fabric; });
}

}  // namespace tarnwel::dm
