/*
 * Defines the paths by which messages name attributes, clusters, events and commands, each read
 * from a TLV node by Decode and, except for ClusterPath, written by Write.
 */
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/result.h"
#include "matter/tlv/node.h"
#include "matter/tlv/writer.h"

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
    // Takes the place of ListIndex: when it is set, String and Write ignore the index.
    bool ListAppend = false;

    // Tests presence, not value, so endpoint 0 counts. Node and the list members don't matter.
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

// Only the endpoint can be left open; Decode refuses a path without its cluster or command.
struct CommandPath {
    std::optional<uint16_t> Endpoint;
    uint32_t Cluster = 0;
    uint32_t Command = 0;

    std::string String() const;

    static Result<CommandPath> Decode(const tlv::Node& from);
    void Write(tlv::Writer& to, tlv::Tag tag) const;
};

}  // namespace tarnwel::im
