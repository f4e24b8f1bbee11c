#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "base/outage.h"
#include "base/turns.h"
#include "internal/driver/kit/login_token.h"
#include "internal/driver/kit/setting.h"
#include "internal/driver/kit/sign_in_pause.h"
#include "platform/http/client.h"
#include "platform/json/value.h"
#include "platform/websocket/conn.h"

// Signing in to Ring's cloud, and authorised requests; api.h has the single requests. This package
// shares the driver's namespace.
namespace tarnwel::ring {

inline constexpr ErrorKind ErrNeed2FA{"ring: verification code needed"};  // with a CodeWanted
inline constexpr ErrorKind ErrWrongCode{"ring: wrong verification code"};
inline constexpr ErrorKind ErrNotLoggedIn{
    "ring: not logged in; run tarnwel-server ring login, or add Ring again on the web page"};

struct CodeWanted : ErrorFields {
    std::string Prompt;  // "the code from your authenticator app"
};

// For an answer with a status of 300 or more. The error's text ends with the first line of the
// body.
struct HTTPError : ErrorFields {
    explicit HTTPError(int status) : Status(status) {}
    int Status;
};
int HTTPStatusOf(const Error& error);  // 0 for an error of another kind

// Stores a client's refresh token permanently. Every grant invalidates the token that was used for
// it. After a refusal the client loads the stored token, because another client of the same login
// may have rotated it; "" means that there is none for this hardware id.
using TokenKeeper = driver::TokenKeeper<std::string>;

struct Picture {
    Bytes JPEG;
    WallTime Taken;  // zero if unknown
};

std::string NewHardwareID();  // a random UUID

// One installation's sign-in to one account. Its access token is fetched when a request needs it.
//
// Any thread may call it.
class Client {
public:
    using Dial = std::function<Result<std::unique_ptr<ws::Conn>>(
        const Context&, const std::string& address, const http::HeaderList&)>;

    // `refreshToken` is empty before a Login. `dial` is for tests.
    Client(std::shared_ptr<http::Client> web, std::string hardwareID, std::string refreshToken,
           Dial dial = {});

    const std::string HardwareID;
    tarnwel::Outage Outage;  // of Ring's cloud; the login's poll notes it

    // Leave `code` empty at first. ErrNeed2FA means that Ring has sent one.
    Result<void> Login(const Context& context, const std::string& email,
                       const std::string& password, const std::string& code);
    std::string RefreshToken() const;
    void KeepTokenWith(TokenKeeper newKeeper);
    // After this context has ended, no caller starts a grant that would delay the program's stop;
    // see driver::Grace. Without it, each caller's own context is used.
    void SetLife(std::optional<Context> newLife);

    // Both retry once after a refused token, with a new one, and once after a forgotten session,
    // which they register again. Do sends no body for null, and returns the answer's body.
    Result<std::string> Do(const Context& context, std::string_view method,
                           const std::string& address, const json::Value& body = {});
    Result<Picture> ImageAt(const Context& context, const std::string& address);
    // The address contains a ticket, so no other authorisation is needed.
    Result<std::unique_ptr<ws::Conn>> OpenSocket(const Context& context,
                                                 const std::string& address) const;

    Result<void> Session(const Context& context);  // registers this installation
    // Sets the function to call after each registration, replacing an earlier one. It runs on the
    // registering thread, and a call may still come just after it was replaced. So it must own what
    // it uses.
    void OnSession(std::function<void()> function);

private:
    Result<std::string> grant(const Context& context, json::Value form, const std::string& code);
    Result<std::string> renew(const Context& context);
    bool takeStoredToken();  // false if there is no other
    Result<std::string> accessToken(const Context& context, const std::string& refused);
    Result<http::Response> send(const Context& context, http::ClientRequest request,
                                bool mayRegister);
    TokenKeeper tokenKeeper() const;
    Context lifeOr(const Context& caller) const;

    const std::shared_ptr<http::Client> web;
    const Dial dial;
    // Taken for a grant, including calls of the keeper. So one renewal serves all callers: of two
    // at once, one would be refused, or would save a token that is already void.
    Turns grants;
    driver::SignInPause refusals;  // only for whoever has the turn

    mutable Mutex mutex;
    std::string refresh GUARDED_BY(mutex);
    std::string access GUARDED_BY(mutex);
    MonoTime expires GUARDED_BY(mutex);
    TokenKeeper keeper GUARDED_BY(mutex);
    std::optional<Context> life GUARDED_BY(mutex);
    std::function<void()> onSession GUARDED_BY(mutex);
};

// The cloud's identifiers and hosts.
namespace setting {

inline constexpr driver::Setting ClientID{"TARNWEL_RING_CLIENT_ID", "ring_official_android"};

// Addresses, without a slash at the end.
inline constexpr driver::Setting OAuth{"TARNWEL_RING_OAUTH", "https://oauth.ring.com"};
inline constexpr driver::Setting API{"TARNWEL_RING_API", "https://api.ring.com"};
// For location modes and socket tickets.
inline constexpr driver::Setting AppAPI{"TARNWEL_RING_APP_API",
                                        "https://prd-api-us.prd.rings.solutions"};
inline constexpr driver::Setting Snapshots{"TARNWEL_RING_SNAPSHOTS", "https://app-snaps.ring.com"};

// For live views: a host, and hosts with their ports.
inline constexpr driver::Setting Signalling{"TARNWEL_RING_SIGNALLING",
                                            "api.prod.signalling.ring.devices.a2z.com"};
inline constexpr driver::Setting STUN{"TARNWEL_RING_STUN",
                                      "stun.kinesisvideo.us-east-1.amazonaws.com:443,"
                                      "stun.kinesisvideo.us-east-2.amazonaws.com:443,"
                                      "stun.kinesisvideo.us-west-2.amazonaws.com:443,"
                                      "stun.l.google.com:19302"};

// For notifications: the app at Firebase, and that service's hosts.
inline constexpr driver::Setting PushKey{"TARNWEL_RING_PUSH_KEY", ""};
inline constexpr driver::Setting PushProject{"TARNWEL_RING_PUSH_PROJECT", "ring-17770"};
inline constexpr driver::Setting PushApp{"TARNWEL_RING_PUSH_APP",
                                         "1:876313859327:android:e10ec6ddb3c81f39"};
inline constexpr driver::Setting PushCheckIn{"TARNWEL_RING_PUSH_CHECKIN",
                                             "https://android.clients.google.com"};
inline constexpr driver::Setting PushInstallations{"TARNWEL_RING_PUSH_INSTALLATIONS",
                                                   "https://firebaseinstallations.googleapis.com"};
inline constexpr driver::Setting PushRegistrations{"TARNWEL_RING_PUSH_REGISTRATIONS",
                                                   "https://fcmregistrations.googleapis.com"};
inline constexpr driver::Setting PushLink{"TARNWEL_RING_PUSH_LINK", "mtalk.google.com:5228"};
inline constexpr driver::Setting PushSend{"TARNWEL_RING_PUSH_SEND", "https://fcm.googleapis.com"};

}  // namespace setting

// Internal: this installation's description of itself.
json::Value installationMetadata();

}  // namespace tarnwel::ring
