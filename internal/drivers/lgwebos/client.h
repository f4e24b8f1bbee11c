#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/turns.h"
#include "internal/driver/kit/saved_tv.h"
#include "platform/json/value.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

namespace tarnwel::lgwebos {

inline constexpr ErrorKind ErrNotPaired{"lgwebos: the TV isn't paired yet"};
inline constexpr ErrorKind ErrNotAccepted{"lgwebos: the TV's pairing prompt wasn't accepted"};
inline constexpr ErrorKind ErrPairingRefused{"the TV itself refused to pair"};  // asked nobody
inline constexpr ErrorKind ErrUnreachable{"lgwebos: the TV can't be reached"};  // it may be off
inline constexpr ErrorKind ErrRefused{"lgwebos: the TV refused"};
inline constexpr ErrorKind ErrCertificateChanged{
    "the TV's certificate changed; add the TV again to accept the new one"};
inline constexpr ErrorKind ErrNotEncrypted{
    "lgwebos: the TV no longer offers TLS; add the TV again to accept that"};

using driver::tv::Access;

// Speaks SSAP with one TV: JSON requests and replies over a WebSocket. It connects and registers on
// demand, and keeps the connection while it works.
//
// Each step has its own time limit. Any thread may call it; calls take turns. After the TV's owner
// has declined us, calls fail without asking again, until a person has added the TV again.
class Client {
public:
    explicit Client(driver::SavedAccess<Access> access);

    // Registers and returns the access to save. A TV that doesn't know us asks its owner first.
    Result<Access> Pair(const Context& context);
    // Returns the reply's payload. Every failure but ErrRefused closes the connection. A kept
    // connection may have died unnoticed, so the request is then repeated once on a new one.
    Result<json::Value> Request(const Context& context, std::string_view uri,
                                const json::Value& payload = {});
    // Presses a button of the remote, such as "ENTER", over a separate connection.
    Result<void> Button(const Context& context, std::string_view name);
    void Close(const Context& context);  // waits for a call in progress

private:
    // The caller must hold the turn.
    void takeNewerAccess();
    Result<void> connect(const Context& context, const Context& patience);
    Result<std::string> registerHere(const Context& context);
    Result<json::Value> exchange(const Context& context, std::string_view uri,
                                 const json::Value& payload);
    void hangUp();

    tls::Pin pin;

    Turns turns;  // guards the members below, from the first dial to the reply
    driver::SavedAccess<Access> access;
    std::unique_ptr<ws::Conn> socket;
    uint64_t requests = 0;    // on all connections
    bool isDeclined = false;  // the owner has declined us or ignored the prompt
};

// Requests whose replies carry no data.
namespace uri {
inline constexpr std::string_view SwitchInput = "ssap://tv/switchInput";  // with "inputId"
inline constexpr std::string_view SetVolume = "ssap://audio/setVolume";   // with "volume"
inline constexpr std::string_view SetMute = "ssap://audio/setMute";       // with "mute"
inline constexpr std::string_view VolumeUp = "ssap://audio/volumeUp";
inline constexpr std::string_view VolumeDown = "ssap://audio/volumeDown";
}  // namespace uri

inline constexpr ErrorKind ErrNoSound{"lgwebos: the TV's volume can't be read"};

struct Sound {
    int64_t Volume = 0;  // from 0 to 100
    bool Muted = false;
};

Result<bool> IsOn(const Context& context, Client& client);  // false in any kind of standby
// Turns off a TV that is on. Returns whether it was.
Result<bool> TurnOff(const Context& context, Client& client);
Result<Sound> ReadSound(const Context& context, Client& client);
Result<std::string> ForegroundApp(const Context& context, Client& client);  // its id

}  // namespace tarnwel::lgwebos
