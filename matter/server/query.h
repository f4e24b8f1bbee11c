#pragma once

#include <memory>
#include <set>

#include "matter/server/report.h"

// Reads the attributes and events that a read or a subscription asks for.
namespace tarnwel::server {

// Refuses a request without paths, or for one attribute of all clusters: only those that all
// clusters have can be asked for so.
Result<void> checkPaths(const im::Query& wanted);
// Drops wildcard paths that another path covers. A message has room for hundreds, and each takes a
// search through all clusters.
void dropCovered(im::Query& wanted);

// Whether the peer may currently read any of it.
bool mayRead(const sharedState& shared, const std::shared_ptr<transport::Session>& by,
             const im::Query& wanted);

// Whether one of its paths includes this attribute.
bool covers(const im::Query& wanted, const dm::Path& path);
// The first of its paths that includes this event; nullptr when none does.
const im::EventPath* pathOf(const im::Query& wanted, const dm::Event& event);

// The number of the first event that it asks for.
uint64_t firstEventOf(const im::Query& wanted);

// Both add everything that the session's peer may read to the report.

// Reports everything requested, and a status for each path without wildcards that can't be read.
void collect(const sharedState& shared, const std::shared_ptr<transport::Session>& by,
             const im::Query& wanted, report& to);
// Reports these attributes, and the requested events from this number on.
void collectNews(const sharedState& shared, const std::shared_ptr<transport::Session>& by,
                 const im::Query& wanted, const std::set<dm::Path>& dirty, uint64_t firstEvent,
                 report& to);

}  // namespace tarnwel::server
