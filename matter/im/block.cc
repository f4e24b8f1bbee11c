/*
 * Converts the message blocks between parsed TLV nodes and plain structs. Each Decode first checks
 * the kind of the element it was given, a list for paths and a structure for the rest, then reads
 * members by tag number and returns the first error through TRY. The Write methods emit the same
 * tags in ascending order and report nothing themselves, so a failure shows up when the writer is
 * finished. Attribute values, event data and command fields are not interpreted here; they travel
 * as encoded bytes. The tag numbers in a Decode and its Write have to stay in step.
 */
#include "matter/im/block.h"

#include "base/text.h"
#include "matter/im/members.h"

namespace tarnwel::im {

namespace {

// An absent id prints as a star and a present one in hexadecimal, so endpoint 102 gives "0x66".
template <class Number>
std::string part(const std::optional<Number>& id) {
    return id ? Format("{:#x}", *id) : "*";
}

constexpr auto structure = tlv::Type::Struct;
constexpr auto list = tlv::Type::List;

// Encodes the node again without its tag, so that the bytes can stand alone as a Value. A member
// 24 02 2a, the number 42 at tag 2, becomes 04 2a. The Write methods put a tag back with Copy.
Result<Value> valueOf(const tlv::Node& node) {
    tlv::Writer to;
    node.Write(to, tlv::Anonymous);
    return to.Finish();
}

// Takes an element of whatever type, since only the cluster knows what its value looks like. A
// null member is present and passes; only an absent one is refused.
Result<Value> readValue(const tlv::Node& from, uint8_t tag, const char* label) {
    const auto member = from.Field(tag);
    if (!member) return malformed(std::string(label) + " missing");
    return valueOf(*member);
}

// The code is read as a plain uint8_t and then cast, so a number without an enumerator is kept
// rather than refused.
Result<StatusIB> decodeStatus(const tlv::Node& from) {
    StatusIB status;
    uint8_t code = 0;
    TRY(read(from, 0, "StatusIB.Status", code));
    TRY(read(from, 1, "StatusIB.ClusterStatus", status.ClusterStatus));
    status.Status = static_cast<Status>(code);
    return status;
}

// Container lets an absent member through, so the check for a required status is made here.
Result<void> readStatus(const tlv::Node& from, uint8_t tag, const char* label, StatusIB& into) {
    TRY(const auto member, container(from, tag, structure, label));
    if (!member) return malformed(std::string(label) + " missing");
    TRY(into, decodeStatus(*member));
    return {};
}

// With ConstraintError (0x87), cluster status 3 and tag 1 this writes 35 01 24 00 87 24 01 03 18.
// Without a cluster status the 24 01 03 is left out.
void writeStatus(tlv::Writer& to, uint8_t tag, const StatusIB& status) {
    to.StartStruct(tag);
    to.Uint(0, static_cast<uint8_t>(status.Status));
    writeOptional(to, 1, status.ClusterStatus);
    to.End();
}

// A block that holds one of two others.
template <class First, class Second>
Result<void> readOneOf(const tlv::Node& from, const char* firstLabel, std::optional<First>& first,
                       const char* secondLabel, std::optional<Second>& second,
                       const char* otherwise) {
    // The position of the arguments decides the tag: the first kind is at tag 0 and the second at
    // tag 1. Both are looked up before either is decoded, so a block that holds both is refused
    // instead of being read as the first.
    TRY(const auto one, container(from, 0, structure, firstLabel));
    TRY(const auto other, container(from, 1, structure, secondLabel));
    // Equal presence means both or neither, and each is an error.
    if (one.has_value() == other.has_value()) return malformed(otherwise);
    if (one) {
        TRY(first, First::Decode(*one));
    } else {
        TRY(second, Second::Decode(*other));
    }
    return {};
}

// The caller must have set exactly one of the two. Nothing is checked here, and readOneOf refuses
// a block with both or none. The order of the arguments must match the readOneOf call of the same
// block.
template <class First, class Second>
void writeOneOf(tlv::Writer& to, tlv::Tag tag, const std::optional<First>& first,
                const std::optional<Second>& second) {
    to.StartStruct(tag);
    if (first) first->Write(to, 0);
    if (second) second->Write(to, 1);
    to.End();
}

}  // namespace

// The detail is added to ErrMalformed, so callers can still test for that kind with Is while the
// text says which member was at fault.
Error malformed(const std::string& detail) { return Detailed(ErrMalformed, detail); }

// An absent member is not an error here but an empty optional, which leaves each caller to decide
// whether the member is required. CommandData accepts absent fields, while readStatus refuses an
// absent status.
Result<std::optional<tlv::Node>> container(const tlv::Node& from, uint8_t tag, tlv::Type type,
                                           const char* label) {
    auto member = from.Field(tag);
    if (member && (*member)->Type != type) {
        return malformed(
            Format("{} is a {}, not a {}", label, String((*member)->Type), String(type)));
    }
    return member;
}

// Checks the block's own element, where container checks a member inside it. The message has words
// for two kinds only, so anything but a list is described as a structure.
Result<void> expect(const tlv::Node& from, tlv::Type type, const char* name) {
    if (from->Type == type) return {};
    return malformed(Format("{} is a {}, not a {}", name, String(from->Type),
                            type == tlv::Type::List ? "list" : "structure"));
}

// Ids are hexadecimal but the list index is decimal, so index 16 prints as "[16]". Append takes
// precedence over an index, and the node id is not shown.
std::string AttributePath::String() const {
    auto text = Format("{}/{}/{}", part(Endpoint), part(Cluster), part(Attribute));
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
    // Tag 5 has three cases: absent means the whole attribute, null means append to the list, and
    // a number selects one entry. Null is picked out first because ListIndex can only hold a
    // number.
    const auto index = from.Field(5);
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
    // Append is written as null, 34 05, and wins if an index is set as well, since both share tag
    // 5.
    if (ListAppend) {
        to.Null(5);
    } else {
        writeOptional(to, 5, ListIndex);
    }
    to.End();
}

// The tags differ between kinds of path. The endpoint is at tag 1 here and in EventPath, at 2 in
// AttributePath and at 0 in CommandPath, so the reads can't be copied from one to another.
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

// Only the endpoint can be a star, because a command path must name its cluster and command.
std::string CommandPath::String() const {
    return Format("{}/{:#x}/{:#x}", part(Endpoint), Cluster, Command);
}

// Cluster and Command are not optional fields, so their absence is refused, as in
// "CommandPathIB.Cluster missing". An absent endpoint is accepted.
Result<CommandPath> CommandPath::Decode(const tlv::Node& from) {
    TRY(expect(from, tlv::Type::List, "CommandPathIB"));
    CommandPath path;
    TRY(read(from, 0, "CommandPathIB.Endpoint", path.Endpoint));
    TRY(read(from, 1, "CommandPathIB.Cluster", path.Cluster));
    TRY(read(from, 2, "CommandPathIB.Command", path.Command));
    return path;
}

void CommandPath::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartList(tag);
    writeOptional(to, 0, Endpoint);
    // Written even when zero, since Decode requires both members.
    to.Uint(1, Cluster);
    to.Uint(2, Command);
    to.End();
}

Result<AttributeData> AttributeData::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "AttributeDataIB"));
    AttributeData data;
    TRY(read(from, 0, "AttributeDataIB.DataVersion", data.DataVersion));
    TRY(readBlock(from, 1, list, "AttributeDataIB.Path", data.Path));
    // The data is required, whereas the version before it may be absent.
    TRY(data.Data, readValue(from, 2, "AttributeDataIB.Data"));
    return data;
}

void AttributeData::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    writeOptional(to, 0, DataVersion);
    Path.Write(to, 1);
    // Copy gives the untagged value tag 2, so 09 (true) becomes 29 02. Data has to be one whole
    // element; otherwise Encode fails.
    to.Copy(2, Data);
    to.End();
}

Result<AttributeStatus> AttributeStatus::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "AttributeStatusIB"));
    AttributeStatus status;
    TRY(readBlock(from, 0, list, "AttributeStatusIB.Path", status.Path));
    TRY(readStatus(from, 1, "AttributeStatusIB.ErrorStatus", status.Status));
    return status;
}

void AttributeStatus::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    Path.Write(to, 0);
    writeStatus(to, 1, Status);
    to.End();
}

Result<AttributeReport> AttributeReport::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "AttributeReportIB"));
    AttributeReport report;
    // Status is at tag 0 and data at tag 1, as in EventReport. InvokeResponse has them the other
    // way round.
    TRY(readOneOf(from, "AttributeReportIB.AttributeStatus", report.Status,
                  "AttributeReportIB.AttributeData", report.Data,
                  "AttributeReportIB needs exactly one of status and data"));
    return report;
}

void AttributeReport::Write(tlv::Writer& to, tlv::Tag tag) const {
    writeOneOf(to, tag, Status, Data);
}

Result<EventFilter> EventFilter::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "EventFilterIB"));
    EventFilter filter;
    TRY(read(from, 0, "EventFilterIB.Node", filter.Node));
    // EventMin must be present, though the node may be left out.
    TRY(read(from, 1, "EventFilterIB.EventMin", filter.EventMin));
    return filter;
}

Result<EventData> EventData::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "EventDataIB"));
    EventData data;
    TRY(readBlock(from, 0, list, "EventDataIB.Path", data.Path));
    TRY(read(from, 1, "EventDataIB.EventNumber", data.EventNumber));
    TRY(read(from, 2, "EventDataIB.Priority", data.Priority));
    // Each of the four timestamps is optional and they are not checked against each other. They
    // share a label, so an error doesn't tell which one was wrong.
    TRY(read(from, 3, "EventDataIB timestamp", data.EpochTimestamp));
    TRY(read(from, 4, "EventDataIB timestamp", data.SystemTimestamp));
    TRY(read(from, 5, "EventDataIB timestamp", data.DeltaEpoch));
    TRY(read(from, 6, "EventDataIB timestamp", data.DeltaSystem));
    TRY(data.Data, readValue(from, 7, "EventDataIB.Data"));
    return data;
}

void EventData::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    Path.Write(to, 0);
    to.Uint(1, EventNumber);
    to.Uint(2, Priority);
    writeOptional(to, 3, EpochTimestamp);
    writeOptional(to, 4, SystemTimestamp);
    writeOptional(to, 5, DeltaEpoch);
    writeOptional(to, 6, DeltaSystem);
    to.Copy(7, Data);
    to.End();
}

Result<EventStatus> EventStatus::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "EventStatusIB"));
    EventStatus status;
    TRY(readBlock(from, 0, list, "EventStatusIB.Path", status.Path));
    TRY(readStatus(from, 1, "EventStatusIB.ErrorStatus", status.Status));
    return status;
}

void EventStatus::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    Path.Write(to, 0);
    writeStatus(to, 1, Status);
    to.End();
}

Result<EventReport> EventReport::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "EventReportIB"));
    EventReport report;
    TRY(readOneOf(from, "EventReportIB.EventStatus", report.Status, "EventReportIB.EventData",
                  report.Data, "EventReportIB needs exactly one of status and data"));
    return report;
}

void EventReport::Write(tlv::Writer& to, tlv::Tag tag) const { writeOneOf(to, tag, Status, Data); }

Result<DataVersionFilter> DataVersionFilter::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "DataVersionFilterIB"));
    DataVersionFilter filter;
    TRY(readBlock(from, 0, list, "DataVersionFilterIB.Path", filter.Path));
    // Required here, since a filter without a version would have nothing to compare; in
    // AttributeData the version is optional.
    TRY(read(from, 1, "DataVersionFilterIB.DataVersion", filter.DataVersion));
    return filter;
}

Result<CommandData> CommandData::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "CommandDataIB"));
    CommandData data;
    TRY(readBlock(from, 0, list, "CommandDataIB.Path", data.Path));
    // Absent fields leave Fields empty, while an empty structure, 35 01 18, gives the two bytes 15
    // 18. The difference survives a round trip through Write.
    TRY(const auto fields, container(from, 1, structure, "CommandDataIB.Fields"));
    if (fields) {
        TRY(data.Fields, valueOf(*fields));
    }
    TRY(read(from, 2, "CommandDataIB.Ref", data.Ref));
    return data;
}

void CommandData::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    Path.Write(to, 0);
    // An empty Value holds no element to copy, so the member is left out altogether.
    if (!Fields.empty()) to.Copy(1, Fields);
    writeOptional(to, 2, Ref);
    to.End();
}

Result<CommandStatus> CommandStatus::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "CommandStatusIB"));
    CommandStatus status;
    TRY(readBlock(from, 0, list, "CommandStatusIB.Path", status.Path));
    TRY(readStatus(from, 1, "CommandStatusIB.ErrorStatus", status.Status));
    TRY(read(from, 2, "CommandStatusIB.Ref", status.Ref));
    return status;
}

void CommandStatus::Write(tlv::Writer& to, tlv::Tag tag) const {
    to.StartStruct(tag);
    Path.Write(to, 0);
    writeStatus(to, 1, Status);
    writeOptional(to, 2, Ref);
    to.End();
}

Result<InvokeResponse> InvokeResponse::Decode(const tlv::Node& from) {
    TRY(expect(from, structure, "InvokeResponseIB"));
    InvokeResponse response;
    // The command is at tag 0 and the status at tag 1, so a plain success reply starts its block
    // with 15 35 01.
    TRY(readOneOf(from, "InvokeResponseIB.Command", response.Command, "InvokeResponseIB.Status",
                  response.Status, "InvokeResponseIB needs exactly one of command and status"));
    return response;
}

void InvokeResponse::Write(tlv::Writer& to, tlv::Tag tag) const {
    writeOneOf(to, tag, Command, Status);
}

}  // namespace tarnwel::im
