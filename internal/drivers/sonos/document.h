#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"

// The XML documents of the players: UPnP's SOAP, the player's description, and the topology.
namespace tarnwel::sonos {

using Arguments = std::vector<std::pair<std::string_view, std::string>>;
std::string Envelope(std::string_view service, std::string_view action, const Arguments& arguments);

// An answer's texts by element name, only from elements without children. If a name repeats, the
// last one counts.
using Leaves = std::map<std::string, std::string>;
Result<Leaves> ParseAnswer(std::string_view body);
std::optional<int64_t> FaultCode(std::string_view body);  // works on a truncated fault too

// A player's description of itself.
struct Description {
    std::string ID;  // "RINCON_", its hardware address, and more
    std::string Room;
    std::string Model;
    std::string Firmware;
};

Result<Description> ParseDescription(std::string_view document);

std::string MACOf(std::string_view playerID);  // "00:0e:58:a0:b1:c2", or "" if the id has none

struct Member {
    std::string ID;
    std::string Host;  // may be empty
    std::string Room;
    bool Hidden = false;  // not a room: a surround speaker, half a pair, a bridge
};

// Players that play the same. A single player is a group too.
struct Group {
    std::string Coordinator;  // the id of the player that plays and pauses for all
    std::vector<Member> Members;
};

// The topology is a separate document, which is sent as the escaped text of a leaf.
Result<std::vector<Group>> ParseGroups(std::string_view document);

}  // namespace tarnwel::sonos
