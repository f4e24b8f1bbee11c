#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "internal/driver/world.h"
#include "platform/http/client.h"

// The XML documents of the players: UPnP's SOAP, the player's description, and the topology.
namespace tarnwel::sonos {

using Arguments = std::vector<std::pair<std::string_view, std::string>>;

// An answer's texts by element name, only from elements without children. If a name repeats, the
// last one counts.
using Leaves = std::map<std::string, std::string>;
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

inline constexpr Duration RequestTimeout = std::chrono::seconds(5);

std::unique_ptr<http::Client> NewWebClient(const driver::World& world);  // with the limit above

inline constexpr ErrorKind ErrUPnPOff{
    "the speaker takes no commands: turn on \"UPnP\" in the Sonos app's settings"};

// The code of a SOAP fault. Find it with As.
struct UPnPError : ErrorFields {
    explicit UPnPError(int64_t code) : Code(code) {}
    const int64_t Code;
};

// Requests to one player. It has no state: create one for each use, on any thread.
class Client {
public:
    Client(http::Client& web, std::string host) : web(web), host(std::move(host)) {}

    Result<Description> Describe(const Context& context) const;
    Result<std::vector<Group>> Groups(const Context& context) const;  // the whole household's

    // Send these to the coordinator of a group. The sound of a television counts as silence: a
    // soundbar tells for ever that it plays it, and can neither pause nor stop it.
    Result<bool> Playing(const Context& context) const;
    Result<void> Play(const Context& context) const;
    // Stops a source that can't pause, such as a radio.
    Result<void> Pause(const Context& context) const;

    Result<int> Volume(const Context& context) const;  // 0 to 100
    Result<void> SetVolume(const Context& context, int64_t level) const;
    Result<bool> Muted(const Context& context) const;
    Result<void> SetMute(const Context& context, bool mute) const;

private:
    Result<bool> hasTelevision(const Context& context) const;  // as its source
    Result<Leaves> call(const Context& context, std::string_view service, std::string_view action,
                        const Arguments& arguments) const;
    // Subscribes to the topology and returns the first event, which contains all of it.
    Result<Leaves> firstEvent(const Context& context) const;
    Result<http::Response> fetch(const Context& context, std::string_view path,
                                 http::ClientRequest request = {}) const;

    http::Client& web;
    const std::string host;
};

}  // namespace tarnwel::sonos
