#include "matter/server/view.h"

#include <algorithm>

namespace tarnwel::server {

namespace {

using dm::Privilege;

// Visits the clusters that a path includes, with their endpoints.
template <class Path, class Use>
void forEachCluster(const std::vector<dm::EndpointRef>& endpoints, const Path& path, Use use) {
    for (const auto& endpoint : endpoints) {
        if (path.Endpoint.value_or(endpoint->ID) != endpoint->ID) continue;
        for (const auto& cluster : endpoint->Clusters) {
            const uint32_t id = cluster->Info().ID;
            if (path.Cluster.value_or(id) == id) use(endpoint->ID, *cluster);
        }
    }
}

}  // namespace

const std::vector<dm::EndpointRef>& view::allEndpoints() {
    if (!endpoints) endpoints = around.config.Node->Endpoints();
    return *endpoints;
}

bool view::allowed(uint16_t endpoint, uint32_t cluster, Privilege needed) {
    const uint64_t question =
        uint64_t{cluster} << 24 | uint64_t{endpoint} << 8 | static_cast<uint8_t>(needed);
    const auto [answer, isNew] = rights.try_emplace(question);
    if (isNew) answer->second = around.allowed(subject, endpoint, cluster, needed);
    return answer->second;
}

Result<std::shared_ptr<dm::Cluster>> view::CheckAttribute(const dm::Path& path) {
    TRY(auto cluster, around.find(path.Endpoint, path.Cluster));
    const auto entry = cluster->Info().Attr(path.Attribute);
    const auto needed = neededFor(entry, &dm::Attr::Read, Privilege::View);
    if (!allowed(path.Endpoint, path.Cluster, needed)) return im::Status::UnsupportedAccess;
    if (!entry) return im::Status::UnsupportedAttribute;
    if (entry->Read == Privilege::None) return im::Status::UnsupportedRead;
    return cluster;
}

Result<void> view::CheckEvent(uint16_t endpoint, uint32_t cluster, uint32_t event) {
    TRY(const auto found, around.find(endpoint, cluster));
    const auto entry = found->Info().Event(event);
    const auto needed = neededFor(entry, &dm::Ev::Read, Privilege::View);
    if (!allowed(endpoint, cluster, needed)) return im::Status::UnsupportedAccess;
    if (!entry) return im::Status::UnsupportedEvent;
    return {};
}

// The event's cluster may be gone.
bool view::MayHear(const dm::Event& event) {
    if (event.FabricIndex != 0 && event.FabricIndex != subject.FabricIndex) return false;
    const auto cluster = around.find(event.Endpoint, event.Cluster);
    const auto entry = cluster ? (*cluster)->Info().Event(event.ID) : std::nullopt;
    return allowed(event.Endpoint, event.Cluster, neededFor(entry, &dm::Ev::Read, Privilege::View));
}

std::vector<view::attribute> view::Expand(const im::AttributePath& path) {
    std::vector<attribute> all;
    forEachCluster(allEndpoints(), path, [&](uint16_t endpoint, dm::Cluster& cluster) {
        const auto& info = cluster.Info();
        const auto add = [&](const std::optional<dm::Attr>& entry) {
            if (entry && allowed(endpoint, info.ID, entry->Read)) {
                all.push_back({&cluster, {endpoint, info.ID, entry->ID}});
            }
        };
        if (path.Attribute) return add(info.Attr(*path.Attribute));
        for (const uint32_t id : info.AttrIDs()) add(info.Attr(id));
    });
    return all;
}

bool view::ShowsAnyOf(const im::Query& wanted) {
    const auto isShown = [this](const auto& path) { return shows(path); };
    return std::ranges::any_of(wanted.AttributeRequests, isShown) ||
           std::ranges::any_of(wanted.EventRequests, isShown);
}

bool view::shows(const im::AttributePath& path) { return !Expand(path).empty(); }

bool view::shows(const im::EventPath& path) {
    bool any = false;
    forEachCluster(allEndpoints(), path, [&](uint16_t endpoint, const dm::Cluster& cluster) {
        const auto& info = cluster.Info();
        const auto entry = path.Event ? info.Event(*path.Event) : std::nullopt;
        const auto needed = neededFor(entry, &dm::Ev::Read, Privilege::View);
        any = any || allowed(endpoint, info.ID, needed);
    });
    return any;
}

}  // namespace tarnwel::server
