#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/turns.h"
#include "platform/http/client.h"
#include "platform/tls/trust.h"
#include "platform/websocket/conn.h"

// The ways to reach a TV that is on: its remote channel, and a web request for its power state.
namespace tarnwel::samsungtv {

inline constexpr ErrorKind ErrNotAllowed{
    "samsungtv: the TV didn't allow the helper: choose Allow on the TV, or check its Device "
    "Connection Manager"};

// Pairing keys. Either may be empty.
struct Credentials {
    std::string Token;        // issued by the TV when its owner allowed us
    std::string Fingerprint;  // of the TV's certificate

    bool operator==(const Credentials&) const = default;
};

// Presses keys. A TV that doesn't know our token asks its owner first, and newer TVs ask at every
// connection. So a connection stays open for half a minute after the last key.
//
// Any thread may call it; calls take turns. A call lasts up to 30 s, a key with a token 10 s.
class Remote {
public:
    // `learned` gets the new credentials from a connection, with no lock held. `load` returns the
    // saved ones, or nothing if there is no such TV. It is called before each connection, since a
    // person may have added the TV again.
    Remote(std::string host, const Credentials& saved,
           std::function<void(const Credentials& news)> learned,
           std::function<std::optional<Credentials>()> load);
    ~Remote();

    // Clicks a key, such as "KEY_VOLUP", or holds it for that long.
    Result<void> Press(const Context& context, std::string_view key, Duration holding = {});
    // Only asks the owner to allow us.
    Result<void> Knock(const Context& context) { return Press(context, ""); }
    // Closes the connection. Needed when the TV goes off: it may not close it itself, and the next
    // key would be lost.
    void HangUp(const Context& context);

private:
    class channel;

    // The caller must hold the turn.
    Result<void> press(const Context& context, std::string_view key, Duration holding,
                       Credentials& news);
    Result<std::unique_ptr<channel>> open(const Context& context, Credentials& news);
    Result<std::unique_ptr<ws::Conn>> dial(const Context& context);
    void takeNewerCredentials();

    const std::string host;
    const std::function<void(const Credentials&)> learned;
    const std::function<std::optional<Credentials>()> load;

    Turns turns;        // held during a whole press; guards the members below
    Credentials saved;  // as last loaded
    tls::Pin pin;
    std::string token;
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
