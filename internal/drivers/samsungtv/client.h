#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "base/turns.h"
#include "platform/http/client.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

// The three ways to a TV: its remote channel, a web request for its power state, and Wake-on-LAN.
namespace tarnwel::samsungtv {

inline constexpr ErrorKind ErrNotAllowed{
    "samsungtv: the TV didn't allow the helper: choose Allow on the TV, or check its Device "
    "Connection Manager"};

// By which a TV and we know each other again. Either may be empty.
struct Credentials {
    std::string Token;        // that it handed out when its owner allowed us
    std::string Fingerprint;  // of its certificate
};

// Presses keys, each over a connection of its own. A TV that doesn't know our token asks its owner
// first. Any thread may call it; calls take turns. Each may last 30 s, but 10 s with a token.
class Remote {
public:
    // `learned` is told what a connection has brought that is new, with no lock held.
    Remote(std::string host, const Credentials& saved,
           std::function<void(const Credentials& news)> learned);

    Result<void> Press(const Context& context, std::string_view key);          // "KEY_VOLUP"
    Result<void> Knock(const Context& context) { return Press(context, ""); }  // only to be allowed

private:
    // These need the turn.
    Result<void> visit(const Context& context, std::string_view key, Credentials& news);
    Result<std::unique_ptr<ws::Conn>> open(const Context& context);

    const std::string host;
    const std::function<void(const Credentials&)> learned;
    tls::Pin pin;

    Turns turns;        // for a whole press
    std::string token;  // whoever has the turn has this
};

http::ClientOptions WebOptions();  // that `web` is to be made with
struct Status {
    bool On = false;
    std::string MAC;  // of its Wi-Fi, though it may be wired; in the form of net::MAC
};
// Fails for a TV that can't be asked, as when it is off.
Result<Status> ReadStatus(const Context& context, http::Client& web, std::string_view host);

Result<void> Wake(std::string_view mac);

}  // namespace tarnwel::samsungtv
