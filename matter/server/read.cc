// Reads: which attributes and events a query means, and their values.

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"
#include "matter/server/conversation.h"
#include "matter/server/report.h"
#include "matter/server/request.h"

namespace tarnwel::server {

namespace {

const im::Value emptyStruct = {0x15, 0x18};
constexpr uint8_t arrayStart = 0x16;  // without a tag

template <class T>
bool isOrAll(const std::optional<T>& wanted, T value) {
    return !wanted || *wanted == value;
}

uint64_t highest(const std::vector<im::EventFilter>& filters) {
    uint64_t first = 0;
    for (const auto& filter : filters) first = std::max(first, filter.EventMin);
    return first;
}

}  // namespace

Server::query::query(im::Query&& request)
    : attributes(std::move(request.AttributeRequests)),
      events(std::move(request.EventRequests)),
      firstEvent(highest(request.EventFilters)),
      versions(std::move(request.DataVersionFilters)),
      fabricFiltered(request.FabricFiltered) {}

im::AttributePath concrete(const dm::Path& path) {
    im::AttributePath whole;
    whole.Endpoint = path.Endpoint;
    whole.Cluster = path.Cluster;
    whole.Attribute = path.Attribute;
    return whole;
}

bool covers(const im::AttributePath& wanted, const dm::Path& path) {
    return isOrAll(wanted.Endpoint, path.Endpoint) && isOrAll(wanted.Cluster, path.Cluster) &&
           isOrAll(wanted.Attribute, path.Attribute);
}

bool covers(const im::EventPath& wanted, const dm::Event& event) {
    return isOrAll(wanted.Endpoint, event.Endpoint) && isOrAll(wanted.Cluster, event.Cluster) &&
           isOrAll(wanted.Event, event.ID);
}

void Server::handleRead(const transport::Message& message) {
    auto wanted = im::ReadRequest::Unmarshal(message.Payload);
    if (!wanted || (wanted->AttributeRequests.empty() && wanted->EventRequests.empty())) {
        log(Format("server: {}: bad read request: {}", message.Session->String(),
                   wanted ? "no paths" : wanted.error().Text()));
        reply(message, im::Status::InvalidAction);
        return;
    }
    request by(message.Session, false);
    const query what(std::move(*wanted));
    auto messages = collect(by, what, nullptr, what.firstEvent).messages;
    if (messages.size() == 1) {
        const auto sent = [&]() -> Result<void> {
            messages[0].SuppressResponse = true;
            TRY(const auto payload, messages[0].Marshal());
            return message.Reply(static_cast<uint8_t>(im::Opcode::ReportData), payload);
        }();
        if (!sent) log(Format("server: {}: read: {}", message.Session->String(), sent.error()));
        return;
    }
    auto on = message.Exchange();
    if (!on) return;
    threads.Start(
        "matter read", [this, on = std::move(*on), messages = std::move(messages)]() mutable {
            if (auto sent = sendReport(life, on, std::move(messages), {}); !sent) {
                log(Format("server: {}: chunked read: {}", on->Session()->String(), sent.error()));
            }
            on->Close();
        });
}

Server::report Server::collect(request& by, const query& wanted, const std::set<dm::Path>* dirty,
                               uint64_t firstEvent) const {
    report result;
    if (dirty != nullptr) {
        collectChanged(by, wanted, *dirty, result);
    } else {
        const auto known = knownClusters(wanted);
        const bool overlaps = wanted.attributes.size() > 1;
        std::set<dm::Path> reported;  // each attribute once, however many paths mean it
        for (const auto& path : wanted.attributes) {
            const auto refused = eachRead(by.subject, path, [&](const target& at) {
                const auto found = at.Path();
                if (known.contains({found.Endpoint, found.Cluster})) return;
                if (overlaps && !reported.insert(found).second) return;
                add(result, readItem(by, wanted.fabricFiltered, at));
            });
            if (refused) {
                add(result,
                    item::Failed({*path.Endpoint, *path.Cluster, *path.Attribute}, {*refused, {}}));
            }
        }
    }
    collectEvents(by.subject, wanted, dirty == nullptr, std::max(wanted.firstEvent, firstEvent),
                  result);
    return result;
}

// The clusters of which the controller has the newest data.
std::set<std::pair<uint16_t, uint32_t>> Server::knownClusters(const query& wanted) const {
    std::set<std::pair<uint16_t, uint32_t>> known;
    for (const auto& [path, version] : wanted.versions) {
        if (path.Endpoint && path.Cluster &&
            config.Node->Version(*path.Endpoint, *path.Cluster) == version) {
            known.emplace(*path.Endpoint, *path.Cluster);
        }
    }
    return known;
}

// From the few that changed to the paths: a subscription to everything covers thousands that
// didn't.
void Server::collectChanged(request& by, const query& wanted, const std::set<dm::Path>& dirty,
                            report& to) const {
    for (const auto& path : dirty) {
        const bool covered = std::any_of(wanted.attributes.begin(), wanted.attributes.end(),
                                         [&](const auto& one) { return covers(one, path); });
        if (!covered) continue;
        const auto at = lookup(by.subject, path.Endpoint, path.Cluster, path.Attribute, false);
        if (at && at->attribute.Read != dm::Privilege::None) {
            add(to, readItem(by, wanted.fabricFiltered, *at));
        }
    }
}

// The checks that reads and writes of a concrete path share. Rights come before existence: who has
// none learns nothing.
Result<Server::target> Server::lookup(const dm::Subject& subject, uint16_t endpoint,
                                      uint32_t cluster, uint32_t attribute, bool toWrite) const {
    target at;
    at.endpoint = config.Node->Endpoint(endpoint);
    if (!at.endpoint) return im::Status::UnsupportedEndpoint;
    at.cluster = at.endpoint->Cluster(cluster);
    if (at.cluster == nullptr) return im::Status::UnsupportedCluster;
    const auto entry = at.cluster->Info().Attr(attribute);
    auto needed = toWrite ? dm::Privilege::Operate : dm::Privilege::View;
    if (entry) {
        const auto own = toWrite ? entry->Write : entry->Read;
        if (own != dm::Privilege::None) needed = own;
    }
    if (!allowed(subject, endpoint, cluster, needed)) return im::Status::UnsupportedAccess;
    if (!entry) return im::Status::UnsupportedAttribute;
    at.attribute = *entry;
    return at;
}

// Why a concrete path can't be read; wildcards pass over what isn't there or isn't allowed.
std::optional<im::Status> Server::eachRead(const dm::Subject& subject,
                                           const im::AttributePath& path,
                                           const std::function<void(const target&)>& found) const {
    if (path.Concrete()) {
        const auto at = lookup(subject, *path.Endpoint, *path.Cluster, *path.Attribute, false);
        if (!at) return im::StatusOf(at.error()).Status;
        if (at->attribute.Read == dm::Privilege::None) return im::Status::UnsupportedRead;
        found(*at);
        return {};
    }
    for (const auto& endpoint : config.Node->Endpoints()) {
        if (!isOrAll(path.Endpoint, endpoint->ID)) continue;
        for (const auto& cluster : endpoint->Clusters) {
            const auto& info = cluster->Info();
            if (!isOrAll(path.Cluster, info.ID)) continue;
            for (const uint32_t id : info.AttrIDs()) {
                if (!isOrAll(path.Attribute, id)) continue;
                const auto entry = info.Attr(id);
                if (entry && allowed(subject, endpoint->ID, info.ID, entry->Read)) {
                    found({endpoint, cluster.get(), *entry});
                }
            }
        }
    }
    return {};
}

Server::item Server::readItem(request& by, bool fabricFiltered, const target& at) const {
    const dm::Path path = at.Path();
    auto ctx = by.At(path.Endpoint);
    ctx.FabricFiltered = fabricFiltered;
    im::AttributeData data;
    // Before the value: a change in between must make the version look old, not new.
    data.DataVersion = config.Node->Version(path.Endpoint, path.Cluster);
    data.Path = concrete(path);
    const auto read = [&]() -> Result<im::Value> {
        tlv::Writer to;
        TRY(dm::ReadAttribute(*at.cluster, ctx, path.Attribute, to, tlv::Anonymous));
        return to.Finish();
    }();
    if (!read) {
        log(Format("server: read {}: {}", path.String(), read.error()));
        return item::Failed(path, im::StatusOf(read.error()));
    }
    const bool list = !read->empty() && read->front() == arrayStart;
    data.Data = *read;
    item made = item::Of(im::AttributeReport{{}, std::move(data)});
    made.path = path;
    made.list = list;
    return made;
}

void Server::collectEvents(const dm::Subject& subject, const query& wanted, bool withStatuses,
                           uint64_t first, report& to) const {
    if (wanted.events.empty()) return;
    for (const auto& path : wanted.events) {
        if (!withStatuses) break;
        if (const auto status = eventStatus(subject, path)) {
            im::EventStatus refused{path, {*status, {}}};
            refused.Path.IsUrgent.reset();
            add(to, item::Of(im::EventReport{std::move(refused), {}}));
        }
    }
    auto events = config.Node->Events(first);
    to.nextEvent = events.Next;
    for (auto& event : events.Events) {
        const bool covered = std::any_of(wanted.events.begin(), wanted.events.end(),
                                         [&](const auto& path) { return covers(path, event); });
        if (!covered || !eventAllowed(subject, event)) continue;
        im::EventData data;
        data.Path.Endpoint = event.Endpoint;
        data.Path.Cluster = event.Cluster;
        data.Path.Event = event.ID;
        data.EventNumber = event.Number;
        data.Priority = static_cast<uint8_t>(event.Priority);
        data.EpochTimestamp = event.Epoch;
        data.Data = event.Data.empty() ? emptyStruct : std::move(event.Data);
        add(to, item::Of(im::EventReport{{}, std::move(data)}));
    }
}

bool Server::eventAllowed(const dm::Subject& subject, const dm::Event& event) const {
    if (event.FabricIndex != 0 && event.FabricIndex != subject.FabricIndex) return false;
    auto needed = dm::Privilege::View;
    if (const auto endpoint = config.Node->Endpoint(event.Endpoint)) {
        const auto* cluster = endpoint->Cluster(event.Cluster);
        const auto entry = cluster != nullptr ? cluster->Info().Event(event.ID) : std::nullopt;
        if (entry && entry->Read != dm::Privilege::None) needed = entry->Read;
    }
    return allowed(subject, event.Endpoint, event.Cluster, needed);
}

// Why a concrete event path can't be read; nothing for wildcards and good ones.
std::optional<im::Status> Server::eventStatus(const dm::Subject& subject,
                                              const im::EventPath& path) const {
    if (!path.Endpoint || !path.Cluster || !path.Event) return {};
    const auto endpoint = config.Node->Endpoint(*path.Endpoint);
    if (!endpoint) return im::Status::UnsupportedEndpoint;
    const auto* cluster = endpoint->Cluster(*path.Cluster);
    if (cluster == nullptr) return im::Status::UnsupportedCluster;
    const auto entry = cluster->Info().Event(*path.Event);
    const bool own = entry && entry->Read != dm::Privilege::None;
    if (!allowed(subject, *path.Endpoint, *path.Cluster, own ? entry->Read : dm::Privilege::View)) {
        return im::Status::UnsupportedAccess;
    }
    return entry ? std::nullopt : std::optional(im::Status::UnsupportedEvent);
}

}  // namespace tarnwel::server
