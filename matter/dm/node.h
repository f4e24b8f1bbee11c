#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "matter/dm/cluster.h"
#include "platform/crypto/random.h"

namespace tarnwel::dm {

struct DeviceType {
    uint32_t ID = 0;
    uint16_t Revision = 1;
};

// One device of the node, or a part of one. It never changes after it has joined.
struct Endpoint {
    uint16_t ID = 0;
    std::vector<DeviceType> DeviceTypes;
    uint16_t Parent = 0;  // the endpoint that it is part of; 0: none
    std::vector<uint32_t> ClientClusters;
    std::vector<std::shared_ptr<dm::Cluster>> Clusters;  // by ascending id once it has joined

    dm::Cluster* Cluster(uint32_t id) const;  // nullptr when it has none
};

using EndpointRef = std::shared_ptr<const Endpoint>;

// One attribute of one cluster.
struct Path {
    uint16_t Endpoint = 0;
    uint32_t Cluster = 0;
    uint32_t Attribute = 0;

    auto operator<=>(const Path&) const = default;
    std::string String() const;  // "1/0x6/0x0"
};

struct Event {
    uint64_t Number = 0;
    uint16_t Endpoint = 0;
    uint32_t Cluster = 0;
    uint32_t ID = 0;
    dm::Priority Priority = dm::Priority::Info;
    uint64_t Epoch = 0;  // milliseconds since 1970
    uint8_t FabricIndex = 0;
    Bytes Data;  // one element in TLV without a tag, or empty
};

struct Change {
    dm::Path Path;
    const dm::Event* Event = nullptr;  // lives as long as the call; null: the attribute changed
};

// The endpoints with their clusters, the data version of each cluster, and the last 256 events. Any
// thread may call it.
class Node {
public:
    // Events are numbered from `firstEvent` on, or else from the time in milliseconds. The clock
    // and the source of random numbers must outlive the node and its clusters.
    Node(Clock& clock, crypto::Random& random, std::optional<uint64_t> firstEvent = {});
    ~Node();

    // Adds a Descriptor cluster to the endpoint and binds its clusters. The parent must have joined
    // before.
    Result<void> AddEndpoint(dm::Endpoint endpoint);
    Result<void> RemoveEndpoint(uint16_t id);  // fails while it is a parent

    EndpointRef Endpoint(uint16_t id) const;     // nullptr when there is none
    std::vector<EndpointRef> Endpoints() const;  // by ascending id
    uint32_t Version(uint16_t endpoint, uint32_t cluster) const;

    // Calls `watcher` for every change and event, on the thread where it happens, until the
    // returned function is called. A call that has already begun may still finish after that.
    std::function<void()> Watch(std::function<void(const Change&)> watcher);

    struct EventList {
        std::vector<Event> Events;
        uint64_t Next = 0;  // the number of the next event
    };
    EventList Events(uint64_t from) const;  // starting with this number
    // Forgets the events that only this fabric may read: another fabric may get its index.
    void DropEvents(uint8_t fabric);

private:
    crypto::Random& random;
    const std::shared_ptr<tree> state;
};

}  // namespace tarnwel::dm
