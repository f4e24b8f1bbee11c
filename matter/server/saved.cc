/*
 * Names the fields under which subscriptions and their paths are kept as JSON; a changed name
 * would no longer match the records already saved.
 */
#include "matter/server/saved.h"

namespace tarnwel::im {

void Describe(json::Fields& fields, AttributePath& path) {
    fields("EnableTagCompression", path.EnableTagCompression);
    fields("Node", path.Node);
    fields("Endpoint", path.Endpoint);
    fields("Cluster", path.Cluster);
    fields("Attribute", path.Attribute);
    fields("ListIndex", path.ListIndex);
    fields("ListAppend", path.ListAppend);
}

void Describe(json::Fields& fields, EventPath& path) {
    fields("Node", path.Node);
    fields("Endpoint", path.Endpoint);
    fields("Cluster", path.Cluster);
    fields("Event", path.Event);
    fields("IsUrgent", path.IsUrgent);
}

}  // namespace tarnwel::im

namespace tarnwel::server {

void Describe(json::Fields& fields, Saved& saved) {
    fields("ID", saved.ID);
    fields("FabricIndex", saved.FabricIndex);
    fields("NodeID", saved.NodeID);
    fields("MinInterval", saved.MinInterval);
    fields("MaxInterval", saved.MaxInterval);
    // False and empty lists are left out of the record, which matches the defaults in Saved.
    fields("FabricFiltered", saved.FabricFiltered, json::OmitEmpty);
    // The paths go through the Describe functions above, which must stay in the namespace of their
    // types to be found.
    fields("Attributes", saved.Attributes, json::OmitEmpty);
    fields("Events", saved.Events, json::OmitEmpty);
}

}  // namespace tarnwel::server
