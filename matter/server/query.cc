#include "matter/server/query.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "matter/server/request.h"
#include "matter/server/view.h"

namespace tarnwel::server {

namespace {

// `other` is one value, or the value of another path, which may also mean "all".
bool isOrAll(const auto& wanted, const auto& other) { return !wanted || wanted == other; }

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
        if (isConcrete(path) || !isCovered()) left.push_back(path);
    }
    paths = std::move(left);
}

// Fills one report with the readable values.
class collector {
public:
    collector(const frame& around, const std::shared_ptr<transport::Session>& session,
              const im::Query& wanted, report& to)
        : around(around),
          node(*around.config.Node),
          by(session),
          readable(around, by.Subject),
          wanted(wanted),
          to(to) {}

    void AddAttributes();
    void AddChanged(const std::set<dm::Path>& dirty);
    void AddEventStatuses();
    uint64_t AddEvents(uint64_t first);

private:
    using clusterSet = std::set<std::pair<uint16_t, uint32_t>>;

    clusterSet knownClusters() const;
    void addOnce(dm::Cluster& cluster, const dm::Path& path);
    void add(dm::Cluster& cluster, const dm::Path& path);

    const frame& around;
    const dm::Node& node;
    request by;
    view readable;
    const im::Query& wanted;
    report& to;

    clusterSet known;             // the controller already has their newest data
    std::set<dm::Path> reported;  // only filled when paths can overlap
};

void collector::AddAttributes() {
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

void collector::addOnce(dm::Cluster& cluster, const dm::Path& path) {
    if (known.contains({path.Endpoint, path.Cluster})) return;
    if (wanted.AttributeRequests.size() > 1 && !reported.insert(path).second) return;
    add(cluster, path);
}

// Goes through the few changed attributes: a subscription to everything covers thousands of others.
void collector::AddChanged(const std::set<dm::Path>& dirty) {
    for (const auto& path : dirty) {
        if (const auto cluster = readable.CheckAttribute(path)) add(**cluster, path);
    }
}

void collector::add(dm::Cluster& cluster, const dm::Path& path) {
    // Read the version before the value: after a change in between, the version must look old, not
    // new.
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
        if (!isConcrete(path)) continue;
        const auto checked = readable.CheckEvent(*path.Endpoint, *path.Cluster, *path.Event);
        path.IsUrgent.reset();
        if (!checked) to.Add({.Status = im::EventStatus{path, im::StatusOf(checked)}});
    }
}

uint64_t collector::AddEvents(uint64_t first) {
    if (wanted.EventRequests.empty()) return first;
    for (const auto& filter : wanted.EventFilters) first = std::max(first, filter.EventMin);
    auto [events, next] = node.Events(first);
    for (auto& event : events) {
        if (pathOf(wanted, event) == nullptr || !readable.MayHear(event)) continue;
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

}  // namespace

bool isEmpty(const im::Query& wanted) {
    return wanted.AttributeRequests.empty() && wanted.EventRequests.empty();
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
    return found == wanted.EventRequests.end() ? nullptr : &*found;
}

bool mayRead(const frame& around, const std::shared_ptr<transport::Session>& by,
             const im::Query& wanted) {
    return view(around, subjectOf(*by)).ShowsAnyOf(wanted);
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
