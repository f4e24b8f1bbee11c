#pragma once

#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "matter/im/message.h"
#include "matter/server/frame.h"

namespace tarnwel::server {

// The node as one peer may read it during one request. Each right is checked once for a cluster,
// however many paths lead there.
class view {
public:
    view(const frame& around, dm::Subject subject) : around(around), subject(std::move(subject)) {}

    // Gives the attribute's cluster, or the status for an attribute that can't be read.
    Result<std::shared_ptr<dm::Cluster>> CheckAttribute(const dm::Path& path);
    Result<void> CheckEvent(uint16_t endpoint, uint32_t cluster, uint32_t event);
    bool MayHear(const dm::Event& event);

    struct attribute {
        dm::Cluster* Cluster;  // lives as long as the view
        dm::Path Path;
    };
    // Finds the attributes of a path with wildcards. It skips missing and forbidden ones.
    std::vector<attribute> Expand(const im::AttributePath& path);

    // Whether the peer can currently read any of it.
    bool ShowsAnyOf(const im::Query& wanted);

private:
    const std::vector<dm::EndpointRef>& allEndpoints();
    bool allowed(uint16_t endpoint, uint32_t cluster, dm::Privilege needed);
    bool shows(const im::AttributePath& path);
    bool shows(const im::EventPath& path);

    const frame& around;
    const dm::Subject subject;
    std::optional<std::vector<dm::EndpointRef>> endpoints;  // filled when first needed
    std::unordered_map<uint64_t, bool> rights;
};

}  // namespace tarnwel::server
