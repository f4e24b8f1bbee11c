#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// The XML documents that players take and give: UPnP's SOAP, their description, and the topology.
namespace tarnwel::sonos {

using Arguments = std::vector<std::pair<std::string_view, std::string>>;
std::string Envelope(std::string_view service, std::string_view action, const Arguments& arguments);

// The texts of an answer's elements that have no children, by name. Of two with one name the later.
using Leaves = std::map<std::string, std::string>;
Result<Leaves> ParseAnswer(std::string_view body);
std::optional<int64_t> FaultCode(std::string_view body);  // also of a fault that is cut off

// What a player says of itself.
struct Description {
    std::string ID;  // "RINCON_", its hardware address, and more
    std::string Room;
    std::string Model;
    std::string Firmware;
};

Result<Description> ParseDescription(std::string_view document);

std::string MACOf(std::string_view playerID);  // "00:0e:58:a0:b1:c2"; "" when it holds none

struct Member {
    std::string ID;
    std::string Host;  // may be empty
    std::string Room;
    bool Hidden = false;  // no room of its own: a surround speaker, half a pair, a bridge
};

// Players that play the same. A player alone is a group too.
struct Group {
    std::string Coordinator;  // the id of the one that plays and pauses for all
    std::vector<Member> Members;
};

// The topology is a document of its own, which travels escaped as the text of a leaf.
Result<std::vector<Group>> ParseGroups(std::string_view document);

}  // namespace tarnwel::sonos
