#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/turns.h"
#include "platform/json/value.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

namespace tarnwel::lgwebos {

inline constexpr ErrorKind ErrNotPaired{"lgwebos: the TV isn't paired yet"};
inline constexpr ErrorKind ErrNotAccepted{"lgwebos: the TV's pairing prompt wasn't accepted"};
inline constexpr ErrorKind ErrUnreachable{"lgwebos: the TV can't be reached"};  // it may be off
inline constexpr ErrorKind ErrRefused{"lgwebos: the TV refused"};
inline constexpr ErrorKind ErrCertificateChanged{
    "the TV's certificate changed; add the TV again to accept the new one"};

// By which a TV and we know each other again. Either may be empty.
struct Credentials {
    std::string Key;          // that it issued when its owner accepted us
    std::string Fingerprint;  // of its certificate
};

// Speaks SSAP with one TV: requests and replies in JSON, over a WebSocket that is opened and
// registered when it is needed and kept while it works.
//
// Every step has a time limit of its own. Any thread may call it; calls take turns. Once the TV's
// owner has not accepted us, no call asks again: that takes a new client.
class Client {
public:
    // `learned` is told what a registration has brought that is new, with no lock held.
    Client(std::string host, const Credentials& saved,
           std::function<void(const Credentials& news)> learned = {});

    // Registers, for which a TV that doesn't know us asks its owner, and gives the key.
    Result<std::string> Pair(const Context& context);
    // Gives the reply's payload. Every failure but ErrRefused closes the connection. If that was
    // kept from earlier, it may have died unnoticed, and the request is made once more on a new
    // one.
    Result<json::Value> Request(const Context& context, std::string_view uri,
                                const json::Value& payload = {});
    // Presses a button of the remote, such as "ENTER", over a connection made for that.
    Result<void> Button(const Context& context, std::string_view name);
    void Close(const Context& context);  // waits for a call in progress

private:
    // These need the turn.
    Result<void> connect(const Context& context, const Context& patience, Credentials& news);
    Result<std::string> registerHere(const Context& context);
    Result<json::Value> exchange(const Context& context, std::string_view uri,
                                 const json::Value& payload);
    void hangUp();

    void tell(const Credentials& news) const;

    const std::string host;
    const std::function<void(const Credentials&)> learned;
    tls::Pin pin;

    Turns turns;  // from the first dial to the reply; whoever has the turn has the rest
    std::string key;
    std::unique_ptr<ws::Conn> socket;
    uint64_t requests = 0;    // over all connections
    bool isUnwanted = false;  // the owner has declined us, or left the prompt unanswered
};

}  // namespace tarnwel::lgwebos
