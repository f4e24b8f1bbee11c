#include "matter/device/state.h"

namespace tarnwel::device {

void Describe(json::Fields& fields, KeySet& keys) {
    fields("Policy", keys.Policy);
    fields("EpochKeys", keys.EpochKeys, json::NullEmpty);
    fields("StartTimes", keys.StartTimes, json::NullEmpty);
}

void Describe(json::Fields& fields, GroupKeySet& set) {
    fields("ID", set.ID);
    fields.Embed(set.Keys);
}

void Describe(json::Fields& fields, GroupKey& key) {
    fields("Group", key.Group);
    fields("KeySet", key.KeySet);
}

void Describe(json::Fields& fields, Group& group) {
    fields("ID", group.ID);
    fields("Name", group.Name);
    fields("Endpoints", group.Endpoints, json::NullEmpty);
}

void Describe(json::Fields& fields, FabricState& fabric) {
    fields("Index", fabric.Index);
    fields("Root", fabric.Root);
    fields("ICAC", fabric.ICAC, json::NullEmpty);
    fields("NOC", fabric.NOC);
    fields("Key", fabric.Key);
    fields("VendorID", fabric.VendorID);
    fields("Label", fabric.Label);
    fields("IPK", fabric.IPK);
    fields("GroupKeySets", fabric.GroupKeySets, json::OmitEmpty);
    fields("GroupKeyMap", fabric.GroupKeyMap, json::OmitEmpty);
    fields("Groups", fabric.Groups, json::OmitEmpty);
}

void Describe(json::Fields& fields, Target& target) {
    fields("Cluster", target.Cluster);
    fields("Endpoint", target.Endpoint);
    fields("DeviceType", target.DeviceType);
}

void Describe(json::Fields& fields, ACLEntry& entry) {
    fields("FabricIndex", entry.FabricIndex);
    fields("Privilege", entry.Privilege);
    fields("AuthMode", entry.AuthMode);
    fields("Subjects", entry.Subjects, json::NullEmpty);
    fields("Targets", entry.Targets, json::NullEmpty);
}

void Describe(json::Fields& fields, State& state) {
    fields("Fabrics", state.Fabrics, json::NullEmpty);
    fields("ACL", state.ACL, json::NullEmpty);
    fields("Regulatory", state.Regulatory);
    fields("Country", state.Country);
    fields("NextIndex", state.NextIndex, json::OmitEmpty);
}

}  // namespace tarnwel::device
