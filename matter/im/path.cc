/*
 * Reads paths from TLV lists, writes them back and prints them for people. Decode first checks the
 * container type and then reads each member by its tag; an optional field may stay absent, a plain
 * one is required. Write uses the same tags as Decode and leaves absent members out, so both must
 * change together.
 */
#include "matter/im/path.h"

#include "base/text.h"
#include "matter/im/members.h"

namespace tarnwel::im {

namespace {

// Only presence is tested, so an id of 0 prints as a number and not as *.
template <class Number>
std::string part(const std::optional<Number>& id) {
    return id ? Format("{:#x}", *id) : "*";
}

}  // namespace

std::string AttributePath::String() const {
    auto text = Format("{}/{}/{}", part(Endpoint), part(Cluster), part(Attribute));
    // Append wins over an index. The index is in decimal but the ids are in hex: index 16 gives
    // [16], endpoint 16 gives 0x10.
    if (ListAppend) return text + "[append]";
    return ListIndex ? text + Format("[{}]", *ListIndex) : text;
}

Result<AttributePath> AttributePath::Decode(const tlv::Node& from) {
    TRY(expect(from, tlv::Type::List, "AttributePathIB"));
    AttributePath path;
    TRY(read(from, 0, "AttributePathIB.EnableTagCompression", path.EnableTagCompression));
    TRY(read(from, 1, "AttributePathIB.Node", path.Node));
    TRY(read(from, 2, "AttributePathIB.Endpoint", path.Endpoint));
    TRY(read(from, 3, "AttributePathIB.Cluster", path.Cluster));
    TRY(read(from, 4, "AttributePathIB.Attribute", path.Attribute));
    const auto index = from.Field(5);
    // Null at tag 5 means append, so the type is looked at before the member is read as a number.
    // When the member is absent, ListAppend stays false and ListIndex empty.
    path.ListAppend = index && (*index)->Type == tlv::Type::Null;
    if (!path.ListAppend) TRY(read(from, 5, "AttributePathIB.ListIndex", path.ListIndex));
    return path;
}

void AttributePath::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartList(tag);
    writeOptional(to, 0, EnableTagCompression);
    writeOptional(to, 1, Node);
    writeOptional(to, 2, Endpoint);
    writeOptional(to, 3, Cluster);
    writeOptional(to, 4, Attribute);
    // One tag carries both, so with ListAppend set a ListIndex isn't written.
    if (ListAppend) {
        to.Null(5);
    } else {
        writeOptional(to, 5, ListIndex);
    }
    to.End();
}

Result<ClusterPath> ClusterPath::Decode(const tlv::Node& from) {
    TRY(expect(from, tlv::Type::List, "ClusterPathIB"));
    ClusterPath path;
    TRY(read(from, 0, "ClusterPathIB.Node", path.Node));
    TRY(read(from, 1, "ClusterPathIB.Endpoint", path.Endpoint));
    TRY(read(from, 2, "ClusterPathIB.Cluster", path.Cluster));
    return path;
}

Result<EventPath> EventPath::Decode(const tlv::Node& from) {
    TRY(expect(from, tlv::Type::List, "EventPathIB"));
    EventPath path;
    TRY(read(from, 0, "EventPathIB.Node", path.Node));
    TRY(read(from, 1, "EventPathIB.Endpoint", path.Endpoint));
    TRY(read(from, 2, "EventPathIB.Cluster", path.Cluster));
    TRY(read(from, 3, "EventPathIB.Event", path.Event));
    TRY(read(from, 4, "EventPathIB.IsUrgent", path.IsUrgent));
    return path;
}

void EventPath::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartList(tag);
    writeOptional(to, 0, Node);
    writeOptional(to, 1, Endpoint);
    writeOptional(to, 2, Cluster);
    writeOptional(to, 3, Event);
    writeOptional(to, 4, IsUrgent);
    to.End();
}

// Endpoint 1, cluster 6 and command 2 give 0x1/0x6/0x2; without an endpoint the text begins with
// *.
std::string CommandPath::String() const {
    return Format("{}/{:#x}/{:#x}", part(Endpoint), Cluster, Command);
}

Result<CommandPath> CommandPath::Decode(const tlv::Node& from) {
    TRY(expect(from, tlv::Type::List, "CommandPathIB"));
    CommandPath path;
    TRY(read(from, 0, "CommandPathIB.Endpoint", path.Endpoint));
    // Cluster and command aren't optional: a path without either is refused.
    TRY(read(from, 1, "CommandPathIB.Cluster", path.Cluster));
    TRY(read(from, 2, "CommandPathIB.Command", path.Command));
    return path;
}

void CommandPath::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartList(tag);
    writeOptional(to, 0, Endpoint);
    to.Uint(1, Cluster);
    to.Uint(2, Command);
    to.End();
}

}  // namespace tarnwel::im
