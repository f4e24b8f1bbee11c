#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "matter/pase/handshake.h"
#include "platform/mdns/service.h"

// A Matter node's services in DNS-SD. Controllers find the node by them.
namespace tarnwel::advertise {

inline const mdns::Name OperationalType{"_matter", "_tcp", "local"};

// A commissioning window.
struct Commissioning {
    int Mode = 1;  // 1 basic, 2 enhanced
    uint16_t Discriminator = 0;
};

// The node's name on one fabric.
struct Operational {
    uint64_t CompressedFabricID = 0;
    uint64_t NodeID = 0;

    std::string Instance() const;
    mdns::Name InstanceName() const;
};

// What a node tells about itself. Zero and empty values are left out.
struct Node {
    std::string Instance;  // the label of its commissionable service
    uint16_t Port = 0;
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;
    uint32_t DeviceType = 0;
    std::string DeviceName;
    std::string RotatingID;
    uint16_t PairingHint = 0;
    std::string PairingInstruction;
    pase::SessionParams Params;  // only the intervals and the threshold

    mdns::Service Service(const Commissioning& window) const;
    mdns::Service Service(const Operational& fabric) const;
};

}  // namespace tarnwel::advertise
