#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "base/stream.h"
#include "internal/driver/world.h"
#include "platform/http/client.h"
#include "platform/json/value.h"

namespace tarnwel::ratgdo {

inline constexpr ErrorKind ErrPassword{"ratgdo: the board wants its web password"};
// Any device in the network could ask so. See Login::Digest.
inline constexpr ErrorKind ErrInClear{
    "ratgdo: whoever answers wants the web password in the clear, which the board never did; if "
    "its firmware is new, add it again"};

// What a person has set for the board's web server. Both texts are empty if it asks for nothing.
struct Login {
    std::string User;
    std::string Password;
    bool Digest = false;  // the board has asked for Digest, so the password is never sent as it is

    bool operator==(const Login&) const = default;
};

// Answers a server's challenge ("WWW-Authenticate") with the value of "Authorization" for this
// request: Digest (RFC 7616) if the server asks for it, otherwise Basic. `nonce` is any text of
// ours, and new for each request.
std::string Authorization(const Login& login, std::string_view challenge, std::string_view method,
                          std::string_view path, std::string_view nonce);

// An entity's role at the garage door. The saved features use the same words.
namespace kind {
inline constexpr std::string_view Door = "door";
inline constexpr std::string_view Light = "light";
inline constexpr std::string_view Lock = "lock";
inline constexpr std::string_view Motion = "motion";
inline constexpr std::string_view Obstruction = "obstruction";
}  // namespace kind

// An entity of an ESPHome board.
struct Entity {
    std::string ID;  // "cover-garage_door" in older firmware, or "cover/Garage Door"
    std::string Domain;
    std::string Object;

    std::string Path() const;
    std::string_view Kind() const;  // one of the above, or ""
};

Entity ParseEntity(std::string_view identity);

enum class DoorState : uint8_t { Open, Closed, Opening, Closing, Stopped };  // HomeKit's numbers

// The board's report on one entity.
struct EntityState {
    std::string ID;
    std::string NameID;  // from firmware that sends both forms
    std::string State;
    std::string CurrentOperation;
    json::Value Value;
    std::optional<double> Position;  // 0 is closed, 1 open

    std::string_view Kind() const;
    Entity Address() const { return ParseEntity(NameID.empty() ? ID : NameID); }
    bool On() const;
    std::optional<DoorState> Door() const;
};

using OnState = std::function<void(const EntityState&)>;

// Called for each "ping", which comes every ten seconds. Only a stream's first one has the board's
// title. Firmware from before the middle of 2023 never tells it.
using OnHello = std::function<void(const std::string& title)>;

// Reads Server-Sent Events until the stream or the context ends, and returns the reason. Skips
// malformed events and those with other names.
Error ReadEvents(const Context& context, Stream& stream, const OnState& onState,
                 const OnHello& onHello = {});

struct BoardInfo {
    std::string MAC;    // in the board's format, from a sensor that stock firmware lacks
    std::string Title;  // of stock firmware, such as "ratgdo32 a1b2c3": the end of the MAC
    std::string Firmware;
    std::vector<std::string> Features;  // kinds of entity that only some boards have

    // What the board tells of its hardware address: all six octets, the last three, or nothing.
    std::string ToldMAC() const;
};

// What a board is known by: what it tells of its hardware address, or else what the network shows.
// Behind a Wi-Fi repeater, that is the repeater's.
std::string IdentityOf(std::string told, std::string shown);

// Compares two identities. Either may be only the last octets, or empty, which proves nothing.
Result<void> CheckBoard(std::string_view saved, std::string_view found);

// A board's web server. Any thread may call it.
class Client {
public:
    // `mayCommand` is called when the connection for a command is open, before the command is sent.
    Client(const driver::World& world, std::string host, ratgdo::Login login,
           std::function<Result<void>()> mayCommand = {});

    Result<void> Command(const Context& context, const Entity& entity,
                         std::string_view action) const;
    // Reads the event stream, which begins with the state of every entity. Returns why it ended.
    Error Events(const Context& context, const OnState& onState, const OnHello& onHello = {}) const;
    // Fails with driver::ErrStranger if another board answers than the one with this saved `mac`,
    // which `told` this; an earlier version didn't save that. Returns what the board tells now.
    Result<std::string> Confirm(const Context& context, const std::string& mac,
                                const std::optional<std::string>& told) const;
    // Listens until the board has reported everything. Fails unless it has a door.
    Result<BoardInfo> Probe(const Context& context) const;
    bool AsksForDigest() const;
    void ForgetDigest();  // the board may ask for Basic from now on

private:
    http::ClientRequest request(std::string method, const std::string& path) const;
    Result<void> accept(std::string_view asked) const;
    // Sends the request, and once more if the board refuses it with a challenge.
    template <class Send>
    auto ask(const std::string& method, const std::string& path, const Send& send) const
        -> decltype(send(http::ClientRequest()));

    const std::string host;
    const ratgdo::Login login;
    mutable Mutex mutex;
    bool needsDigest GUARDED_BY(mutex);
    mutable std::string challenge GUARDED_BY(mutex);  // the board's last one
    const std::unique_ptr<http::Client> web;
    const std::unique_ptr<http::Client> commands;
};

}  // namespace tarnwel::ratgdo
