/*
 * Does the work on a node's shared state: raising versions, queueing events, telling watchers,
 * finding endpoints and reading their Descriptors. Reports arrive through a notifier and go to
 * Changed() or Emit(), which update the state under the mutex and release it before tell() calls
 * the watchers. Find() and Holders() expect the caller to hold the mutex already. Descriptors and
 * notifiers refer to the tree weakly, so they may outlive it.
 */
#include "matter/dm/tree.h"

#include <algorithm>

#include "matter/dm/cluster.h"
#include "matter/tlv/encoding.h"

namespace tarnwel::dm {

namespace {

constexpr size_t keptEvents = 256;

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
        const auto live = node.lock();
        if (!live) return im::Status::UnsupportedEndpoint;
        // Held until the array is finished, so no part can join or leave halfway through the list.
        MutexLock lock(live->mutex);
        const auto self = live->Find(endpoint);
        if (!self) return im::Status::UnsupportedEndpoint;
        // Comes before StartArray(), so a refused read leaves the writer untouched.
        if (attribute > partsList) return im::Status::UnsupportedAttribute;

        to.StartArray(tag);
        if (attribute == deviceTypeList) writeDeviceTypes(to, *self);
        if (attribute == serverList) {
            for (const auto& cluster : self->Clusters) to.Uint(tlv::Anonymous, cluster->Info().ID);
        }
        if (attribute == clientList) {
            for (const auto cluster : self->ClientClusters) to.Uint(tlv::Anonymous, cluster);
        }
        if (attribute == partsList) {
            // The set holds direct and indirect parts in ascending order.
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

    // The tree owns this cluster by way of its endpoint, so a strong pointer back would keep both
    // from being freed.
    const std::weak_ptr<tree> node;
    const uint16_t endpoint;
};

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
        // One step per call, however many attributes changed. After 0xFFFFFFFF it wraps to 0.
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
        // Once 256 events are held, each new one pushes out the oldest: after 300 events, the
        // first 44 are gone.
        if (events.size() == keptEvents) events.pop_front();
        events.push_back(event);
    }
    // The watchers get the address of the local copy, which is valid until tell() returns; a
    // queued event could be dropped by another thread before that.
    tell({{{event.Endpoint, event.Cluster, 0}, &event}});
    return event.Number;
}

void tree::tell(const std::vector<Change>& changes) {
    std::vector<std::shared_ptr<const std::function<void(const Change&)>>> told;
    {
        MutexLock lock(mutex);
        // Copying the shared pointers keeps a watcher alive if it is cancelled during the calls
        // below.
        for (const auto& [number, watcher] : watchers) told.push_back(watcher);
    }
    for (const auto& change : changes) {
        for (const auto& watcher : told) (*watcher)(change);
    }
}

EndpointRef tree::Find(uint16_t id) {
    // Relies on the endpoints being in ascending order. lower_bound() gives the first id not below
    // the wanted one, which may be a larger one, hence the comparison.
    const auto found =
        std::ranges::lower_bound(endpoints, id, {}, [](const auto& one) { return one->ID; });
    return found != endpoints.end() && (*found)->ID == id ? *found : nullptr;
}

std::vector<uint16_t> tree::Holders(uint16_t id) {
    if (id == 0) return {};
    std::vector<uint16_t> holders{0};
    // The endpoint must be in the tree, since Find() isn't checked here. A direct part of the root
    // skips the loop and yields just 0.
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
    // Encoding comes before the tree's mutex is taken, so a slow encoder doesn't hold up other
    // threads.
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

std::shared_ptr<Cluster> newDescriptor(std::weak_ptr<tree> node, uint16_t endpoint) {
    return std::make_shared<descriptor>(std::move(node), endpoint);
}

}  // namespace tarnwel::dm
