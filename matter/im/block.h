#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"
#include "matter/im/status.h"
#include "matter/tlv/encoding.h"
#include "matter/tlv/node.h"

namespace tarnwel::im {

inline constexpr ErrorKind ErrMalformed{"im: malformed message"};

// Paths to attributes, events and commands. An omitted part means "all".

struct AttributePath {
    std::optional<bool> EnableTagCompression;  // kept, but has no effect
    std::optional<uint64_t> Node;
    std::optional<uint16_t> Endpoint;
    std::optional<uint32_t> Cluster;
    std::optional<uint32_t> Attribute;
    std::optional<uint16_t> ListIndex;
    bool ListAppend = false;

    bool Concrete() const { return Endpoint && Cluster && Attribute; }
    std::string String() const;  // "0x1/0x6/*[3]"

    static Result<AttributePath> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct ClusterPath {
    std::optional<uint64_t> Node;
    std::optional<uint16_t> Endpoint;
    std::optional<uint32_t> Cluster;

    static Result<ClusterPath> Decode(const tlv::Node& from);
};

struct EventPath {
    std::optional<uint64_t> Node;
    std::optional<uint16_t> Endpoint;
    std::optional<uint32_t> Cluster;
    std::optional<uint32_t> Event;
    std::optional<bool> IsUrgent;

    static Result<EventPath> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct CommandPath {
    std::optional<uint16_t> Endpoint;
    uint32_t Cluster = 0;
    uint32_t Command = 0;

    std::string String() const;

    static Result<CommandPath> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

// One element in TLV, encoded without a tag: an attribute's value, an event's or a command's
// fields. tlv::Decode opens it.
using Value = Bytes;
inline constexpr std::array<uint8_t, 2> EmptyStruct{0x15, 0x18};
inline constexpr std::array<uint8_t, 2> EmptyArray{0x16, 0x18};

// The parts of messages. Decode gives ErrMalformed for an invalid part. Write leaves failures in
// the writer.

struct AttributeData {
    std::optional<uint32_t> DataVersion;
    AttributePath Path;
    Value Data;

    static Result<AttributeData> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct AttributeStatus {
    AttributePath Path;
    StatusIB Status;

    static Result<AttributeStatus> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct AttributeReport {  // either of the two
    std::optional<AttributeStatus> Status;
    std::optional<AttributeData> Data;

    static Result<AttributeReport> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct EventFilter {
    std::optional<uint64_t> Node;
    uint64_t EventMin = 0;

    static Result<EventFilter> Decode(const tlv::Node& from);
};

struct EventData {
    EventPath Path;
    uint64_t EventNumber = 0;
    uint8_t Priority = 0;
    std::optional<uint64_t> EpochTimestamp;  // all four are in milliseconds
    std::optional<uint64_t> SystemTimestamp;
    std::optional<uint64_t> DeltaEpoch;
    std::optional<uint64_t> DeltaSystem;
    Value Data;

    static Result<EventData> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct EventStatus {
    EventPath Path;
    StatusIB Status;

    static Result<EventStatus> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct EventReport {  // either of the two
    std::optional<EventStatus> Status;
    std::optional<EventData> Data;

    static Result<EventReport> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct DataVersionFilter {
    ClusterPath Path;
    uint32_t DataVersion = 0;

    static Result<DataVersionFilter> Decode(const tlv::Node& from);
};

struct CommandData {
    CommandPath Path;
    Value Fields;  // a structure, or empty
    std::optional<uint16_t> Ref;

    static Result<CommandData> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct CommandStatus {
    CommandPath Path;
    StatusIB Status;
    std::optional<uint16_t> Ref;

    static Result<CommandStatus> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

struct InvokeResponse {  // either of the two
    std::optional<CommandData> Command;
    std::optional<CommandStatus> Status;

    static Result<InvokeResponse> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

// Encodes the block on its own, for ReportData and to measure it. Fails when a cluster's value in
// it isn't one whole element.
template <class Block>
Result<Value> Encode(const Block& block) {
    tlv::Writer to;
    block.Write(to, tlv::Anonymous);
    return to.Finish();
}

}  // namespace tarnwel::im
