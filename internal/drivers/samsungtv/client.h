#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/turns.h"
#include "internal/driver/kit/saved_tv.h"
#include "platform/http/client.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

// The ways to reach a TV that is on: its remote channel, and a web request for its power state.
namespace tarnwel::samsungtv {

inline constexpr ErrorKind ErrNotAllowed{
    "samsungtv: the TV didn't allow the helper: choose Allow on the TV, or check its Device "
    "Connection Manager"};

using driver::tv::Access;

// Presses keys. A TV that doesn't know our token asks its owner first, and newer TVs ask at every
// connection. So a connection stays open for half a minute after the last key.
//
// Any thread may call it; calls take turns. A call lasts up to 30 s, a key with a token 10 s.
class Remote {
public:
    explicit Remote(driver::SavedAccess<Access> access);
    ~Remote();

    // Clicks a key, such as "KEY_VOLUP", or holds it for that long.
    Result<void> Press(const Context& context, std::string_view key, Duration holding = {});
    // Only asks the owner to allow us. Returns the access to save.
    Result<Access> Knock(const Context& context);
    // Closes the connection. Needed when the TV goes off: it may not close it itself, and the next
    // key would be lost.
    void HangUp(const Context& context);

private:
    class channel;

    // The caller must hold the turn.
    Result<std::unique_ptr<channel>> open(const Context& context);
    Result<std::unique_ptr<ws::Conn>> dial(const Context& context);

    Turns turns;  // held during a whole press; guards the members below
    driver::SavedAccess<Access> access;
    tls::Pin pin;
    std::unique_ptr<channel> kept;
};

http::ClientOptions WebOptions();  // options for creating `web`
struct Status {
    bool On = false;
    // It shows pictures while nobody watches it. Then it is still on, and the power key turns the
    // picture off and on; only if the key is held, the TV goes off.
    bool IsFrame = false;
    std::string MAC;  // of its Wi-Fi, even if it is wired; in the form of net::MAC
};
// Fails if the TV doesn't answer, such as when it is off.
Result<Status> ReadStatus(const Context& context, http::Client& web, std::string_view host);

}  // namespace tarnwel::samsungtv
