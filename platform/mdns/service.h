#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/mdns/message.h"

// Services that can be advertised, with their names and texts in DNS-SD.

namespace tarnwel::mdns {

inline const Name CommissionableType{"_matterc", "_udp", "local"};
inline const Name OperationalType{"_matter", "_tcp", "local"};

// The commissionable Matter node, and its host. Zero and empty values are not advertised.
struct Node {
    std::string Instance;  // the label of its service
    std::string Host;      // the label of the host's name
    uint16_t Port = 0;     // 0 means 5540
    uint16_t Discriminator = 0;
    std::optional<uint8_t> ShortDiscriminator;  // default: the upper four bits of the long one
    int CommissioningMode = 0;                  // 0 closed, 1 basic window, 2 enhanced window
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;
    uint32_t DeviceType = 0;
    std::string DeviceName;
    std::string RotatingID;
    uint16_t PairingHint = 0;
    std::string PairingInstruction;
    uint32_t IdleInterval = 0;  // of a session, in milliseconds, like the next two
    uint32_t ActiveInterval = 0;
    uint16_t ActiveThreshold = 0;

    Name InstanceName() const;
    Name HostName() const;
    std::vector<std::string> TXT() const;
    std::vector<Name> Subtypes() const;
    std::vector<std::string> mrpTXT() const;  // for operational services
    Result<void> validate() const;            // whether it can be advertised
};

// A commissioning window.
struct Commissioning {
    int Mode = 1;  // 1 basic, 2 enhanced
    uint16_t Discriminator = 0;
};

// The node's name on one fabric.
struct Operational {
    uint64_t CompressedFabricID = 0;
    uint64_t NodeID = 0;

    Name InstanceName() const;
    Name Subtype() const;
};

// Any service other than Matter's.
struct Service {
    std::string Instance;
    Name Type;  // "_hap", "_tcp", "local"
    uint16_t Port = 0;
    std::vector<std::string> TXT;

    Name InstanceName() const;
    Result<void> validate() const;
};

}  // namespace tarnwel::mdns
