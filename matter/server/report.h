#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "matter/dm/node.h"
#include "matter/server/server.h"

namespace tarnwel::server {

// What a read or a subscription asks for.
struct Server::query {
    std::vector<im::AttributePath> attributes;
    std::vector<im::EventPath> events;
    uint64_t firstEvent = 0;
    std::vector<im::DataVersionFilter> versions;
    bool fabricFiltered = false;

    query() = default;
    explicit query(im::Query&& request);
};

// One block of a report, encoded once: it is measured and sent as it is.
struct Server::item {
    enum class Kind { Value, Status, Event };

    im::Value block;
    Kind kind = Kind::Status;
    dm::Path path;      // of a value
    bool list = false;  // a value that can be sent entry by entry

    static item Of(const im::AttributeReport& report);
    static item Of(const im::EventReport& report);
    static item Failed(const dm::Path& path, im::StatusIB status);
    std::vector<item> Split() const;
};

// What there is to tell, in messages that fit.
struct Server::report {
    std::vector<im::ReportData> messages{1};
    size_t used = 0;         // octets of the last message's blocks
    uint64_t nextEvent = 0;  // the first one that is not in it
};

// An attribute that exists.
struct Server::target {
    dm::EndpointRef endpoint;  // keeps the cluster alive
    dm::Cluster* cluster = nullptr;
    dm::Attr attribute;

    dm::Path Path() const { return {endpoint->ID, cluster->Info().ID, attribute.ID}; }
};

im::AttributePath concrete(const dm::Path& path);
// Whether a path that leaves things out means this attribute too.
bool covers(const im::AttributePath& wanted, const dm::Path& path);
bool covers(const im::EventPath& wanted, const dm::Event& event);

}  // namespace tarnwel::server
