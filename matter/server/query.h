#pragma once

#include <memory>
#include <set>

#include "matter/server/report.h"

// What a read or a subscription asks for, and the answers of the clusters.
namespace tarnwel::server {

bool isEmpty(const im::Query& wanted);
// Drops the wildcard paths that an earlier one covers: a message has room for hundreds, and each
// costs a look at all clusters.
void dropCovered(im::Query& wanted);

// Whether the peer may read any of it now.
bool mayRead(const frame& around, const std::shared_ptr<transport::Session>& by,
             const im::Query& wanted);

// Whether one of its paths means this attribute.
bool covers(const im::Query& wanted, const dm::Path& path);
// The first of its paths that means this event; nullptr when none does.
const im::EventPath* pathOf(const im::Query& wanted, const dm::Event& event);

// Both add to the report what the peer on the session may read, and give the number of the first
// event that is still to come.

// All that is wanted, and why a path that leaves nothing out can't be read.
uint64_t collect(const frame& around, const std::shared_ptr<transport::Session>& by,
                 const im::Query& wanted, report& to);
// These attributes, and the wanted events from this number on.
uint64_t collectNews(const frame& around, const std::shared_ptr<transport::Session>& by,
                     const im::Query& wanted, const std::set<dm::Path>& dirty, uint64_t firstEvent,
                     report& to);

}  // namespace tarnwel::server
