#include "matter/server/query.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "matter/server/request.h"

namespace tarnwel::server {

namespace {

using dm::Privilege;

template <class T>
bool isOrAll(const std::optional<T>& wanted, T value) {
    return !wanted || *wanted == value;
}

// Fills one report.
class collector {
public:
    collector(const frame& around, const std::shared_ptr<transport::Session>& session,
              const im::Query& wanted, report& to)
        : around(around), node(*around.config.Node), by(session), wanted(wanted), to(to) {}

    void AddAttributes();
    void AddChanged(const std::set<dm::Path>& dirty);
    void AddEventStatuses();
    uint64_t AddEvents(uint64_t first);

private:
    using clusterSet = std::set<std::pair<uint16_t, uint32_t>>;

    clusterSet knownClusters() const;
    void addWildcard(const im::AttributePath& path);
    void addOnce(dm::Cluster& cluster, const dm::Path& path);
    void add(dm::Cluster& cluster, const dm::Path& path);
    Result<std::shared_ptr<dm::Cluster>> checkRead(const dm::Path& path) const;
    Result<void> checkEvent(uint16_t endpoint, uint32_t cluster, uint32_t event) const;
    bool mayHear(const dm::Event& event) const;

    const frame& around;
    const dm::Node& node;
    request by;
    const im::Query& wanted;
    report& to;

    clusterSet known;             // the controller has their newest data
    std::set<dm::Path> reported;  // only noted when paths can overlap
};

void collector::AddAttributes() {
    known = knownClusters();
    for (const auto& path : wanted.AttributeRequests) {
        if (!path.Concrete()) {
            addWildcard(path);
            continue;
        }
        const dm::Path at{*path.Endpoint, *path.Cluster, *path.Attribute};
        if (const auto cluster = checkRead(at)) {
            addOnce(**cluster, at);
        } else {
            to.Add(at, im::StatusOf(cluster));
        }
    }
}

collector::clusterSet collector::knownClusters() const {
    clusterSet same;
    for (const auto& [path, version] : wanted.DataVersionFilters) {
        if (!path.Endpoint || !path.Cluster) continue;
        if (node.Version(*path.Endpoint, *path.Cluster) != version) continue;
        same.emplace(*path.Endpoint, *path.Cluster);
    }
    return same;
}

// It passes over what isn't there or isn't allowed.
void collector::addWildcard(const im::AttributePath& path) {
    for (const auto& endpoint : node.Endpoints()) {
        if (!isOrAll(path.Endpoint, endpoint->ID)) continue;
        for (const auto& cluster : endpoint->Clusters) {
            const auto& info = cluster->Info();
            if (!isOrAll(path.Cluster, info.ID)) continue;
            for (const uint32_t id : info.AttrIDs()) {
                if (isOrAll(path.Attribute, id) &&
                    around.allowed(by.Subject, endpoint->ID, info.ID, info.Attr(id)->Read)) {
                    addOnce(*cluster, {endpoint->ID, info.ID, id});
                }
            }
        }
    }
}

void collector::addOnce(dm::Cluster& cluster, const dm::Path& path) {
    if (known.contains({path.Endpoint, path.Cluster})) return;
    if (wanted.AttributeRequests.size() > 1 && !reported.insert(path).second) return;
    add(cluster, path);
}

// From the few that changed: a subscription to everything covers thousands that didn't.
void collector::AddChanged(const std::set<dm::Path>& dirty) {
    for (const auto& path : dirty) {
        if (const auto cluster = checkRead(path)) add(**cluster, path);
    }
}

Result<std::shared_ptr<dm::Cluster>> collector::checkRead(const dm::Path& path) const {
    TRY(auto cluster, around.find(path.Endpoint, path.Cluster));
    const auto entry = cluster->Info().Attr(path.Attribute);
    const auto needed = neededFor(entry, &dm::Attr::Read, Privilege::View);
    if (!around.allowed(by.Subject, path.Endpoint, path.Cluster, needed)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedAttribute;
    if (entry->Read == Privilege::None) return im::Status::UnsupportedRead;
    return cluster;
}

void collector::add(dm::Cluster& cluster, const dm::Path& path) {
    // Before the value: a change in between must make the version look old, not new.
    const uint32_t version = node.Version(path.Endpoint, path.Cluster);
    auto ctx = by.At(path.Endpoint);
    ctx.FabricFiltered = wanted.FabricFiltered;
    tlv::Writer writer;
    const auto read = dm::ReadAttribute(cluster, ctx, path.Attribute, writer, tlv::Anonymous);
    auto value = read ? writer.Finish() : read.error();
    if (!value) {
        around.log(Format("read {}: {}", path.String(), value.error()));
        return to.Add(path, im::StatusOf(value));
    }
    to.Add(path, version, *std::move(value));
}

void collector::AddEventStatuses() {
    for (auto path : wanted.EventRequests) {
        if (!path.Endpoint || !path.Cluster || !path.Event) continue;
        const auto checked = checkEvent(*path.Endpoint, *path.Cluster, *path.Event);
        path.IsUrgent.reset();
        if (!checked) to.Add({.Status = im::EventStatus{path, im::StatusOf(checked)}});
    }
}

Result<void> collector::checkEvent(uint16_t endpoint, uint32_t cluster, uint32_t event) const {
    TRY(const auto found, around.find(endpoint, cluster));
    const auto entry = found->Info().Event(event);
    const auto needed = neededFor(entry, &dm::Ev::Read, Privilege::View);
    if (!around.allowed(by.Subject, endpoint, cluster, needed)) {
        return im::Status::UnsupportedAccess;
    }
    if (!entry) return im::Status::UnsupportedEvent;
    return {};
}

uint64_t collector::AddEvents(uint64_t first) {
    if (wanted.EventRequests.empty()) return first;
    for (const auto& filter : wanted.EventFilters) first = std::max(first, filter.EventMin);
    auto [events, next] = node.Events(first);
    for (auto& event : events) {
        if (pathOf(wanted, event) == nullptr || !mayHear(event)) continue;
        to.Add(
            {.Data = im::EventData{
                 .Path = {.Endpoint = event.Endpoint, .Cluster = event.Cluster, .Event = event.ID},
                 .EventNumber = event.Number,
                 .Priority = static_cast<uint8_t>(event.Priority),
                 .EpochTimestamp = event.Epoch,
                 .Data = event.Data.empty() ? Copy(im::EmptyStruct) : std::move(event.Data)}});
    }
    return next;
}

// Its cluster may have gone since.
bool collector::mayHear(const dm::Event& event) const {
    if (event.FabricIndex != 0 && event.FabricIndex != by.Subject.FabricIndex) return false;
    const auto cluster = around.find(event.Endpoint, event.Cluster);
    const auto entry = cluster ? (*cluster)->Info().Event(event.ID) : std::nullopt;
    return around.allowed(by.Subject, event.Endpoint, event.Cluster,
                          neededFor(entry, &dm::Ev::Read, Privilege::View));
}

}  // namespace

bool isEmpty(const im::Query& wanted) {
    return wanted.AttributeRequests.empty() && wanted.EventRequests.empty();
}

bool covers(const im::Query& wanted, const dm::Path& path) {
    return std::ranges::any_of(wanted.AttributeRequests, [&](const im::AttributePath& one) {
        return isOrAll(one.Endpoint, path.Endpoint) && isOrAll(one.Cluster, path.Cluster) &&
               isOrAll(one.Attribute, path.Attribute);
    });
}

const im::EventPath* pathOf(const im::Query& wanted, const dm::Event& event) {
    const auto found = std::ranges::find_if(wanted.EventRequests, [&](const im::EventPath& one) {
        return isOrAll(one.Endpoint, event.Endpoint) && isOrAll(one.Cluster, event.Cluster) &&
               isOrAll(one.Event, event.ID);
    });
    return found == wanted.EventRequests.end() ? nullptr : &*found;
}

uint64_t collect(const frame& around, const std::shared_ptr<transport::Session>& by,
                 const im::Query& wanted, report& to) {
    collector all(around, by, wanted, to);
    all.AddAttributes();
    all.AddEventStatuses();
    return all.AddEvents(0);
}

uint64_t collectNews(const frame& around, const std::shared_ptr<transport::Session>& by,
                     const im::Query& wanted, const std::set<dm::Path>& dirty, uint64_t firstEvent,
                     report& to) {
    collector news(around, by, wanted, to);
    news.AddChanged(dirty);
    return news.AddEvents(firstEvent);
}

}  // namespace tarnwel::server
