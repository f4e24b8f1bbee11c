#pragma once

#include <memory>
#include <optional>
#include <unordered_map>
#include <utility>
#include <vector>

#include "matter/im/message.h"
#include "matter/server/frame.h"

namespace tarnwel::server {

// The node as one peer may read it during one request. Each right is asked for once in a cluster,
// however many paths lead there.
class view {
public:
    view(const frame& around, dm::Subject subject) : around(around), subject(std::move(subject)) {}

    // The attribute's cluster, or the status that says why the attribute can't be read.
    Result<std::shared_ptr<dm::Cluster>> CheckAttribute(const dm::Path& path);
    Result<void> CheckEvent(uint16_t endpoint, uint32_t cluster, uint32_t event);
    bool MayHear(const dm::Event& event);

    struct attribute {
        dm::Cluster* Cluster;  // lives as long as the view
        dm::Path Path;
    };
    // What a path with wildcards leads to: it passes over what isn't there or isn't allowed.
    std::vector<attribute> Expand(const im::AttributePath& path);

    // Whether there is anything to be read now.
    bool ShowsAnyOf(const im::Query& wanted);

private:
    const std::vector<dm::EndpointRef>& allEndpoints();
    bool allowed(uint16_t endpoint, uint32_t cluster, dm::Privilege needed);
    bool shows(const im::AttributePath& path);
    bool shows(const im::EventPath& path);

    const frame& around;
    const dm::Subject subject;
    std::optional<std::vector<dm::EndpointRef>> endpoints;  // from the first look at all
    std::unordered_map<uint64_t, bool> rights;
};

}  // namespace tarnwel::server
