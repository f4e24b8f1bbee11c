#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "internal/driver/kit/renewal.h"
#include "internal/driver/kit/sign_in_pause.h"
#include "platform/http/client.h"
#include "platform/json/value.h"
#include "platform/websocket/conn.h"

// Ring's cloud: signing in and authorised requests here, what can be asked for in api.h. This
// package shares the driver's namespace.
namespace tarnwel::ring {

inline constexpr ErrorKind ErrNeed2FA{"ring: verification code needed"};  // with a CodeWanted
inline constexpr ErrorKind ErrWrongCode{"ring: wrong verification code"};
inline constexpr ErrorKind ErrNotLoggedIn{
    "ring: not logged in; run tarnwel-server ring login, or add Ring again on the web page"};

struct CodeWanted : ErrorFields {
    std::string Prompt;  // "the code from your authenticator app"
};

// Of an answer from 300 up. The error's text ends with the first line of its body.
struct HTTPError : ErrorFields {
    int Status = 0;
};
int HTTPStatusOf(const Error& error);  // 0 for an error of another kind

// Where a client's refresh token outlasts the program. Every grant voids the token that it was
// asked with. Calls come one at a time, and must not use the client.
class TokenStore {
public:
    virtual ~TokenStore() = default;

    virtual void Save(const std::string& token) = 0;  // after every grant
    // After a refusal: the token that is stored now, since another client of the same login may
    // have rotated it. Empty when there is none for this hardware id.
    virtual std::string Reload() = 0;
};

struct Picture {
    Bytes JPEG;
    WallTime Taken;  // zero when Ring doesn't say
};

std::string NewHardwareID();  // a random UUID

// One installation's sign-in to one account. Its access token is fetched when a request needs it.
//
// Any thread may call it.
class Client {
public:
    using Dial = std::function<Result<std::unique_ptr<ws::Conn>>(
        const Context&, const std::string& address, const http::HeaderList&)>;

    // `refreshToken` is empty before a Login. Tests bring a `dial`.
    Client(std::shared_ptr<http::Client> web, std::string hardwareID, std::string refreshToken,
           Dial dial = {});

    const std::string HardwareID;

    // `code` is empty at first; ErrNeed2FA says that one has been sent.
    Result<void> Login(const Context& context, const std::string& email,
                       const std::string& password, const std::string& code);
    std::string RefreshToken() const;
    void KeepTokenIn(std::shared_ptr<TokenStore> newStore);
    // Once it has ended, no caller begins a grant that the stop would have to wait for: see
    // driver::Grace. Without one, each caller's end counts as the stop.
    void SetLife(std::optional<Context> newLife);

    // Both try once more after renewing a refused token, and once more after registering a session
    // that Ring has forgotten. Do sends no body for null, and gives that of the answer.
    Result<std::string> Do(const Context& context, std::string_view method,
                           const std::string& address, const json::Value& body = {});
    Result<Picture> ImageAt(const Context& context, const std::string& address);
    // The address holds a ticket, which is all the authorisation that it needs.
    Result<std::unique_ptr<ws::Conn>> OpenSocket(const Context& context,
                                                 const std::string& address) const;

    Result<void> Session(const Context& context);  // registers this installation
    // In place of an earlier one. It is called after each registration, on the thread that made it,
    // so also just after it was replaced: it must own what it uses.
    void OnSession(std::function<void()> function);

private:
    Result<std::string> grant(const Context& context, json::Value form, const std::string& code);
    Result<std::string> renew(const Context& context);
    bool takeStoredToken();  // false when there is no other
    Result<std::string> accessToken(const Context& context, const std::string& refused);
    Result<http::Response> send(const Context& context, http::ClientRequest request,
                                bool mayRegister);
    std::shared_ptr<TokenStore> tokenStore() const;
    Context lifeOr(const Context& caller) const;

    const std::shared_ptr<http::Client> web;
    const Dial dial;
    driver::Renewal renewal;       // held during a grant, and so while the store is called
    driver::SignInPause refusals;  // only within `renewal`

    mutable Mutex mutex;
    std::string refresh GUARDED_BY(mutex);
    std::string access GUARDED_BY(mutex);
    MonoTime expires GUARDED_BY(mutex);
    std::shared_ptr<TokenStore> store GUARDED_BY(mutex);
    std::optional<Context> life GUARDED_BY(mutex);
    std::function<void()> onSession GUARDED_BY(mutex);
};

// The inside: what this installation says about itself.
json::Value installationMetadata();

}  // namespace tarnwel::ring
