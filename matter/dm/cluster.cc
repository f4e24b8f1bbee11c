/*
 * Looks up a cluster's attributes, commands and events by ID, and answers reads of the five
 * attributes that all clusters share from Info, so that a cluster's own Read gets the other ones
 * only. It also gives the default answers of clusters without commands or writes. Through Ctx, a
 * handler puts work off until its request has ended, or makes the answer wait for the disk.
 */
#include "matter/dm/cluster.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace tarnwel::dm {

namespace {

constexpr uint32_t generatedCommandList = 0xFFF8;
constexpr uint32_t acceptedCommandList = 0xFFF9;
constexpr uint32_t attributeList = 0xFFFB;
constexpr uint32_t featureMap = 0xFFFC;
constexpr uint32_t clusterRevision = 0xFFFD;

// Keep this in step with the switch in ReadAttribute: an entry without a case there would be
// passed on to the cluster's Read.
constexpr std::array ofAllClusters{
    dm::Attr{.ID = generatedCommandList, .List = true},
    dm::Attr{.ID = acceptedCommandList, .List = true},
    dm::Attr{.ID = attributeList, .List = true},
    dm::Attr{.ID = featureMap},
    dm::Attr{.ID = clusterRevision},
};

template <class List>
auto find(const List& list, uint32_t id) {
    const auto found = std::ranges::find(list, id, &List::value_type::ID);
    // Gives a copy, so the result doesn't depend on the list's lifetime. Of several entries with
    // one ID the first counts.
    return found == list.end() ? std::nullopt : std::optional(*found);
}

void writeIDs(tlv::Writer& to, tlv::Tag tag, const std::vector<uint32_t>& ids) {
    to.StartArray(tag);
    for (const auto id : ids) to.Uint(tlv::Anonymous, id);
    to.End();
}

}  // namespace

std::string String(Privilege privilege) {
    switch (privilege) {
        // Ends up in the numeric form below, "Privilege(0)", like a value outside the enum.
        case Privilege::None: break;
        case Privilege::View: return "View";
        case Privilege::ProxyView: return "ProxyView";
        case Privilege::Operate: return "Operate";
        case Privilege::Manage: return "Manage";
        case Privilege::Administer: return "Administer";
    }
    return Format("Privilege({})", static_cast<uint8_t>(privilege));
}

bool Grants(Privilege held, Privilege needed) {
    if (needed == Privilege::None || held > Privilege::Administer) return false;
    // As a number Operate (3) is above ProxyView (2), yet it doesn't include it. So the comparison
    // below mustn't decide this case.
    if (needed == Privilege::ProxyView) return held == needed || held == Privilege::Administer;
    return needed <= held;
}

bool IsGlobal(uint32_t attribute) { return find(ofAllClusters, attribute).has_value(); }

std::optional<dm::Attr> Info::Attr(uint32_t id) const {
    // The shared ones are searched first, so a cluster can't replace them with an entry of its
    // own.
    const auto common = find(ofAllClusters, id);
    return common ? common : find(Attributes, id);
}

std::vector<uint32_t> Info::AttrIDs() const {
    std::vector<uint32_t> ids;
    for (const auto& attr : Attributes) ids.push_back(attr.ID);
    for (const auto& attr : ofAllClusters) ids.push_back(attr.ID);
    return ids;
}

std::optional<dm::Cmd> Info::Cmd(uint32_t id) const { return find(Commands, id); }

std::optional<Ev> Info::Event(uint32_t id) const { return find(Events, id); }

void Ctx::Defer(RequestEnd work) const {
    if (After) {
        After(std::move(work));
    } else {
        // Without a request no further message can be missing, so the work is told that all is
        // whole.
        work(true);
    }
}

void Ctx::AnswerWhenSaved() const {
    // It is only ever set, never cleared, so a later handler that shares the flag can't cancel the
    // wait.
    if (Unsaved != nullptr) *Unsaved = true;
}

Error AsError(const ClusterStatus& status) {
    return Wrap("dm", AsError(im::StatusIB{status.Status, status.Code}));
}

Result<Response> Cluster::Invoke(const Ctx&, uint32_t, const tlv::Node&) {
    return im::Status::UnsupportedCommand;
}

Result<void> Cluster::Write(const Ctx&, uint32_t, const WriteValue&) {
    return im::Status::UnsupportedWrite;
}

void Cluster::Bind(const Notifier&) {}

Result<void> ReadAttribute(Cluster& cluster, const Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                           tlv::Tag tag) {
    const Info& info = cluster.Info();
    switch (attribute) {
        case generatedCommandList: writeIDs(to, tag, info.Generated); return {};
        case acceptedCommandList: {
            // Taken from Commands, so the list shows just what Cmd() finds.
            std::vector<uint32_t> ids;
            for (const auto& command : info.Commands) ids.push_back(command.ID);
            writeIDs(to, tag, ids);
            return {};
        }
        case attributeList: writeIDs(to, tag, info.AttrIDs()); return {};
        case featureMap: to.Uint(tag, info.FeatureMap); return {};
        case clusterRevision: to.Uint(tag, info.Revision); return {};
        default: return cluster.Read(ctx, attribute, to, tag);
    }
}

}  // namespace tarnwel::dm
