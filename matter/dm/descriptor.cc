/*
 * Answers reads of an endpoint's device types, server clusters, client clusters and parts from the
 * live tree rather than from a copy. newDescriptor() makes the cluster from a weak pointer to the
 * tree and an endpoint number; each read locks the tree, finds the endpoint and writes one list. A
 * cluster that outlives its node or its endpoint answers with a status instead.
 */
#include "matter/dm/tree.h"

namespace tarnwel::dm {

namespace {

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
        // live was taken first, so it is released after the lock and the mutex can't vanish while
        // it is held.
        MutexLock lock(live->mutex);
        const auto self = live->Find(endpoint);
        if (!self) return im::Status::UnsupportedEndpoint;
        // The ids run from 0 to 3 without a gap, so 4 is already refused, before StartArray()
        // writes anything.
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
            // An endpoint without parts gets an empty set from operator[] and so an empty array.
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

    const std::weak_ptr<tree> node;
    const uint16_t endpoint;
};

}  // namespace

std::shared_ptr<Cluster> newDescriptor(std::weak_ptr<tree> node, uint16_t endpoint) {
    return std::make_shared<descriptor>(std::move(node), endpoint);
}

}  // namespace tarnwel::dm
