/*
 * Finds and reads what a read or subscription asks for, and puts it into a report as far as the
 * peer may see it. A view holds one peer's rights and the list of endpoints; a collector owns a
 * view, reads values through the clusters and adds them to the report with their versions. collect
 * runs a whole request: attributes, then statuses for events, then events, because the report
 * wants attributes first. collectNews takes the same way for changed attributes and later events,
 * without version filters or statuses for forbidden paths. Views and collectors last for one call,
 * so each report asks for the rights anew.
 */
#include "matter/server/query.h"

#include <algorithm>
#include <optional>
#include <unordered_map>
#include <utility>

#include "base/text.h"
#include "matter/server/shared.h"

namespace tarnwel::server {

namespace {

using dm::Privilege;

// Visits the clusters that a path includes, with their endpoints.
template <class Path, class Use>
void forEachCluster(const std::vector<dm::EndpointRef>& endpoints, const Path& path, Use use) {
    // A path without an endpoint matches all of them: value_or puts in the endpoint's own ID, so
    // the comparison holds. The cluster is treated the same way below.
    for (const auto& endpoint : endpoints) {
        if (path.Endpoint.value_or(endpoint->ID) != endpoint->ID) continue;
        for (const auto& cluster : endpoint->Clusters) {
            const uint32_t id = cluster->Info().ID;
            if (path.Cluster.value_or(id) == id) use(endpoint->ID, *cluster);
        }
    }
}

// The node as one peer may read it during one request. Each right is checked once for a cluster,
// however many paths lead there.
class view {
public:
    view(const sharedState& shared, dm::Subject subject)
        : shared(shared), subject(std::move(subject)) {}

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

    const sharedState& shared;
    const dm::Subject subject;
    std::optional<std::vector<dm::EndpointRef>> endpoints;  // filled when first needed
    // The key packs cluster, endpoint and privilege; see allowed().
    std::unordered_map<uint64_t, bool> rights;
};

const std::vector<dm::EndpointRef>& view::allEndpoints() {
    // The list is kept as long as the view, so all paths of a request see the same endpoints and
    // the cluster pointers from Expand stay valid.
    if (!endpoints) endpoints = shared.config.Node->Endpoints();
    return *endpoints;
}

bool view::allowed(uint16_t endpoint, uint32_t cluster, Privilege needed) {
    // Packs the three into one key without overlap: the privilege takes bits 0 to 7, the endpoint
    // 8 to 23 and the cluster 24 to 55. Cluster 6 on endpoint 1 with a privilege of value 3 gives
    // 0x06000103.
    const uint64_t question =
        uint64_t{cluster} << 24 | uint64_t{endpoint} << 8 | static_cast<uint8_t>(needed);
    // try_emplace adds false for a new key and leaves a known one alone, so a refusal is
    // remembered just like a grant.
    const auto [answer, isNew] = rights.try_emplace(question);
    if (isNew) answer->second = shared.allowed(subject, endpoint, cluster, needed);
    return answer->second;
}

Result<std::shared_ptr<dm::Cluster>> view::CheckAttribute(const dm::Path& path) {
    TRY(auto cluster, shared.find(path.Endpoint, path.Cluster));
    const auto entry = cluster->Info().Attr(path.Attribute);
    const auto needed = neededFor(entry, &dm::Attr::Read, Privilege::View);
    // Rights come before existence: a peer without them gets UnsupportedAccess, whether or not the
    // cluster has the attribute.
    if (!allowed(path.Endpoint, path.Cluster, needed)) return im::Status::UnsupportedAccess;
    if (!entry) return im::Status::UnsupportedAttribute;
    if (entry->Read == Privilege::None) return im::Status::UnsupportedRead;
    return cluster;
}

Result<void> view::CheckEvent(uint16_t endpoint, uint32_t cluster, uint32_t event) {
    TRY(const auto found, shared.find(endpoint, cluster));
    const auto entry = found->Info().Event(event);
    const auto needed = neededFor(entry, &dm::Ev::Read, Privilege::View);
    if (!allowed(endpoint, cluster, needed)) return im::Status::UnsupportedAccess;
    if (!entry) return im::Status::UnsupportedEvent;
    return {};
}

// The event's cluster may be gone.
bool view::MayHear(const dm::Event& event) {
    // An event with fabric index 0 passes for everybody. One of fabric 2 is hidden from a peer of
    // fabric 1, whatever its rights.
    if (event.FabricIndex != 0 && event.FabricIndex != subject.FabricIndex) return false;
    const auto cluster = shared.find(event.Endpoint, event.Cluster);
    // Without the cluster the entry is empty, and the peer still needs the privilege that
    // neededFor gives for an unknown event.
    const auto entry = cluster ? (*cluster)->Info().Event(event.ID) : std::nullopt;
    return allowed(event.Endpoint, event.Cluster, neededFor(entry, &dm::Ev::Read, Privilege::View));
}

std::vector<view::attribute> view::Expand(const im::AttributePath& path) {
    std::vector<attribute> all;
    forEachCluster(allEndpoints(), path, [&](uint16_t endpoint, dm::Cluster& cluster) {
        const auto& info = cluster.Info();
        // An attribute that the cluster lacks comes as an empty entry and is left out.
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
    // any_of stops at the first readable path, and the events are looked at only if no attribute
    // can be read.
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
        // Once one cluster is readable, `any ||` spares the check of further rights, though the
        // walk goes on to the end.
        any = any || allowed(endpoint, info.ID, needed);
    });
    return any;
}

// `other` is one value, or the value of another path, which may also mean "all".
bool isOrAll(const auto& wanted, const auto& other) { return !wanted || wanted == other; }

// Takes another path or a single attribute as `other`. "Endpoint 1, all clusters" covers "endpoint
// 1, cluster 6" but not the other way round, since a field with a value never equals an empty one.
bool covers(const im::AttributePath& path, const auto& other) {
    return isOrAll(path.Endpoint, other.Endpoint) && isOrAll(path.Cluster, other.Cluster) &&
           isOrAll(path.Attribute, other.Attribute);
}

bool covers(const im::EventPath& path, const im::EventPath& other) {
    return isOrAll(path.Endpoint, other.Endpoint) && isOrAll(path.Cluster, other.Cluster) &&
           isOrAll(path.Event, other.Event);
}

bool isConcrete(const im::AttributePath& path) { return path.Concrete(); }
bool isConcrete(const im::EventPath& path) { return path.Endpoint && path.Cluster && path.Event; }

// Removes paths that another one covers. Paths without wildcards stay, since each needs its own
// status.
template <class Path>
void dropCovered(std::vector<Path>& paths) {
    std::vector<Path> left;
    for (const auto& path : paths) {
        const auto isCovered = [&] {
            return std::ranges::any_of(left, [&](const Path& one) { return covers(one, path); });
        };
        // The comparison is with the paths kept so far, so of two equal wildcard paths the first
        // stays and the second goes.
        if (isConcrete(path) || !isCovered()) left.push_back(path);
    }
    paths = std::move(left);
}

// Fills one report with the readable values.
class collector {
public:
    collector(const sharedState& shared, const std::shared_ptr<transport::Session>& session,
              const im::Query& wanted, report& to)
        : shared(shared),
          node(*shared.config.Node),
          by(session),
          readable(shared, by.Subject),
          wanted(wanted),
          to(to) {}

    void AddAttributes();
    void AddChanged(const std::set<dm::Path>& dirty);
    void AddEventStatuses();
    void AddEvents(uint64_t first);

private:
    using clusterSet = std::set<std::pair<uint16_t, uint32_t>>;

    clusterSet knownClusters() const;
    void addOnce(dm::Cluster& cluster, const dm::Path& path);
    void add(dm::Cluster& cluster, const dm::Path& path);

    const sharedState& shared;
    const dm::Node& node;
    request by;
    // Must be declared after `by`: members are initialised in the order of declaration, and the
    // view takes its subject from there.
    view readable;
    // Held by reference like the report, so both must outlive the collector.
    const im::Query& wanted;
    report& to;

    clusterSet known;             // the controller already has their newest data
    std::set<dm::Path> reported;  // only filled when paths can overlap
};

void collector::AddAttributes() {
    // Must come before the first addOnce, which leaves out the clusters in this set.
    known = knownClusters();
    for (const auto& path : wanted.AttributeRequests) {
        if (!path.Concrete()) {
            for (const auto& [cluster, at] : readable.Expand(path)) addOnce(*cluster, at);
            continue;
        }
        const dm::Path at{*path.Endpoint, *path.Cluster, *path.Attribute};
        if (const auto cluster = readable.CheckAttribute(at)) {
            addOnce(**cluster, at);
        } else {
            // A concrete path gets its status even if a version filter names its cluster, since
            // only addOnce looks at the filters.
            to.Add(at, im::StatusOf(cluster));
        }
    }
}

collector::clusterSet collector::knownClusters() const {
    clusterSet same;
    for (const auto& [path, version] : wanted.DataVersionFilters) {
        // A filter that lacks the endpoint or the cluster is ignored. At worst, values are sent
        // that the peer already has.
        if (!path.Endpoint || !path.Cluster) continue;
        // With a filter for version 7, the values are left out while the cluster is at 7 and sent
        // once it is at 8. An old value reported with version 8 would therefore stay hidden behind
        // the peer's next filter, which is why add() reads the version first.
        if (node.Version(*path.Endpoint, *path.Cluster) != version) continue;
        same.emplace(*path.Endpoint, *path.Cluster);
    }
    return same;
}

void collector::addOnce(dm::Cluster& cluster, const dm::Path& path) {
    if (known.contains({path.Endpoint, path.Cluster})) return;
    // insert fails for an attribute that an earlier path has already given. With a single path the
    // set stays empty, which saves the memory for its entries.
    if (wanted.AttributeRequests.size() > 1 && !reported.insert(path).second) return;
    add(cluster, path);
}

// Goes through the few changed attributes: a subscription to everything covers thousands of others.
void collector::AddChanged(const std::set<dm::Path>& dirty) {
    for (const auto& path : dirty) {
        // An attribute that is gone or no longer readable is left out without a status. The set
        // names each path once, so addOnce isn't needed.
        if (const auto cluster = readable.CheckAttribute(path)) add(**cluster, path);
    }
}

void collector::add(dm::Cluster& cluster, const dm::Path& path) {
    // Read the version before the value: after a change in between, the version must look old, not
    // new.
    const uint32_t version = node.Version(path.Endpoint, path.Cluster);
    auto ctx = by.At(path.Endpoint);
    // At() doesn't set this, since it is a choice of the query and not a property of the request.
    ctx.FabricFiltered = wanted.FabricFiltered;
    tlv::Writer writer;
    const auto read = dm::ReadAttribute(cluster, ctx, path.Attribute, writer, tlv::Anonymous);
    // A failed read and a value that can't be finished end the same way: a log line, and a status
    // in place of the value.
    auto value = read ? writer.Finish() : read.error();
    if (!value) {
        shared.log(Format("read {}: {}", path.String(), value.error()));
        return to.Add(path, im::StatusOf(value));
    }
    to.Add(path, version, *std::move(value));
}

void collector::AddEventStatuses() {
    for (auto path : wanted.EventRequests) {
        // Wildcard paths get no status: events that they can't reach are simply missing from the
        // report.
        if (!isConcrete(path)) continue;
        const auto checked = readable.CheckEvent(*path.Endpoint, *path.Cluster, *path.Event);
        // The loop works on a copy of the path, so this clears the flag for the status only and
        // leaves the query as it was.
        path.IsUrgent.reset();
        if (!checked) to.Add({.Status = im::EventStatus{path, im::StatusOf(checked)}});
    }
}

void collector::AddEvents(uint64_t first) {
    if (wanted.EventRequests.empty()) return;
    auto [events, next] = node.Events(first);
    for (auto& event : events) {
        // The path is compared first, which spares the search for the cluster when nobody asked
        // for the event.
        if (pathOf(wanted, event) == nullptr || !readable.MayHear(event)) continue;
        to.Add(
            {.Data = im::EventData{
                 .Path = {.Endpoint = event.Endpoint, .Cluster = event.Cluster, .Event = event.ID},
                 .EventNumber = event.Number,
                 .Priority = static_cast<uint8_t>(event.Priority),
                 .EpochTimestamp = event.Epoch,
                 .Data = event.Data.empty() ? Copy(im::EmptyStruct) : std::move(event.Data)}});
    }
    // Must follow the loop, because each added event sets the same mark to its own number plus
    // one. Events that were passed over would otherwise be looked at again for the next report.
    to.SkipEventsTo(next);
}

}  // namespace

Result<void> checkPaths(const im::Query& wanted) {
    if (wanted.AttributeRequests.empty() && wanted.EventRequests.empty()) return Error("no paths");
    const auto isScattered = [](const im::AttributePath& path) {
        // With no cluster named, an attribute must be a global one. A path that leaves out both
        // passes, as it asks for everything.
        return !path.Cluster && path.Attribute && !dm::IsGlobal(*path.Attribute);
    };
    if (std::ranges::any_of(wanted.AttributeRequests, isScattered)) {
        return Error("one attribute of all clusters");
    }
    return {};
}

void dropCovered(im::Query& wanted) {
    dropCovered(wanted.AttributeRequests);
    dropCovered(wanted.EventRequests);
}

bool covers(const im::Query& wanted, const dm::Path& path) {
    return std::ranges::any_of(wanted.AttributeRequests,
                               [&](const auto& one) { return covers(one, path); });
}

const im::EventPath* pathOf(const im::Query& wanted, const dm::Event& event) {
    const auto found = std::ranges::find_if(wanted.EventRequests, [&](const im::EventPath& one) {
        return isOrAll(one.Endpoint, event.Endpoint) && isOrAll(one.Cluster, event.Cluster) &&
               isOrAll(one.Event, event.ID);
    });
    // The pointer leads into `wanted`, so it holds only while that query's list of event paths
    // stays unchanged.
    return found == wanted.EventRequests.end() ? nullptr : &*found;
}

bool mayRead(const sharedState& shared, const std::shared_ptr<transport::Session>& by,
             const im::Query& wanted) {
    return view(shared, subjectOf(*by)).ShowsAnyOf(wanted);
}

uint64_t firstEventOf(const im::Query& wanted) {
    uint64_t first = 0;
    // The highest minimum wins: filters for 5 and 9 give 9. Without filters the result is 0, which
    // leaves no event out.
    for (const auto& filter : wanted.EventFilters) first = std::max(first, filter.EventMin);
    return first;
}

void collect(const sharedState& shared, const std::shared_ptr<transport::Session>& by,
             const im::Query& wanted, report& to) {
    collector all(shared, by, wanted, to);
    all.AddAttributes();
    all.AddEventStatuses();
    all.AddEvents(firstEventOf(wanted));
}

void collectNews(const sharedState& shared, const std::shared_ptr<transport::Session>& by,
                 const im::Query& wanted, const std::set<dm::Path>& dirty, uint64_t firstEvent,
                 report& to) {
    collector news(shared, by, wanted, to);
    news.AddChanged(dirty);
    news.AddEvents(firstEvent);
}

}  // namespace tarnwel::server
