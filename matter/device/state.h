#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "matter/dm/cluster.h"
#include "platform/json/record.h"

// The device's saved state.
namespace tarnwel::device {

// Keys that a group of nodes shares, the oldest first, each with its start time.
struct KeySet {
    uint8_t Policy = 0;
    std::vector<Bytes> EpochKeys;  // 16 octets each
    std::vector<uint64_t> StartTimes;
};

struct GroupKeySet {
    uint16_t ID = 0;  // never 0, which stands for the fabric's IPK
    KeySet Keys;
};

// The key set that a group uses.
struct GroupKey {
    uint16_t Group = 0;
    uint16_t KeySet = 0;

    bool operator==(const GroupKey&) const = default;
};

struct Group {
    uint16_t ID = 0;
    std::string Name;
    std::vector<uint16_t> Endpoints;  // its members
};

struct FabricState {
    uint8_t Index = 0;  // 1 to 254
    Bytes Root;         // the certificates in Matter's encoding
    Bytes ICAC;         // empty: none
    Bytes NOC;
    Bytes Key;  // the node's private key, 32 octets
    uint16_t VendorID = 0;
    std::string Label;
    KeySet IPK;

    std::vector<GroupKeySet> GroupKeySets;
    std::vector<GroupKey> GroupKeyMap;
    std::vector<Group> Groups;
};

// The scope of a right. Each member narrows it; an endpoint and a device type exclude each other.
struct Target {
    std::optional<uint32_t> Cluster;
    std::optional<uint16_t> Endpoint;
    std::optional<uint32_t> DeviceType;
};

struct ACLEntry {
    uint8_t FabricIndex = 0;
    dm::Privilege Privilege = dm::Privilege::None;
    dm::AuthMode AuthMode = dm::AuthMode::CASE;
    std::vector<uint64_t> Subjects;  // empty: everybody with this mode on the fabric
    std::vector<Target> Targets;     // empty: everything
};

struct State {
    std::vector<FabricState> Fabrics;
    std::vector<ACLEntry> ACL;
    uint8_t Regulatory = 0;  // only has a meaning together with a country
    std::string Country;
    uint8_t NextIndex = 0;  // for the next fabric; 0: not chosen yet
};

void Describe(json::Fields& fields, KeySet& keys);
void Describe(json::Fields& fields, GroupKeySet& set);
void Describe(json::Fields& fields, GroupKey& key);
void Describe(json::Fields& fields, Group& group);
void Describe(json::Fields& fields, FabricState& fabric);
void Describe(json::Fields& fields, Target& target);
void Describe(json::Fields& fields, ACLEntry& entry);
void Describe(json::Fields& fields, State& state);

}  // namespace tarnwel::device
