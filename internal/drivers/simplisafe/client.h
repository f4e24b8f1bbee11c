#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/outage.h"
#include "base/turns.h"
#include "internal/driver/kit/login_token.h"
#include "internal/driver/kit/setting.h"
#include "internal/driver/kit/sign_in_pause.h"
#include "platform/http/client.h"
#include "platform/json/record.h"

namespace tarnwel::simplisafe {

// A user's sign-in.
struct Token {
    std::string Access;
    std::string Refresh;
    WallTime Expires;
    int64_t UserID = 0;  // 0 until it is learned
};

void Describe(json::Fields& fields, Token& token);

// The first half of a sign-in with OAuth's authorization code and PKCE (RFC 7636). SimpliSafe's
// page redirects to an address of its iOS app, which a computer's browser can't open. So a person
// copies that address, which contains the code, and pastes it here. Client::Exchange is the second
// half.
struct SignIn {
    std::string Address;   // for the browser
    std::string Verifier;  // keep it for Client::Exchange
};

SignIn StartSignIn();
std::string Challenge(std::string_view verifier);  // with the method S256

// Finds the code in an address or in a line that quotes one. Also accepts the code alone.
Result<std::string> CodeFrom(std::string_view pasted);

inline constexpr ErrorKind ErrNotDone{"the cloud didn't carry it out"};

bool BadLogin(const Error& error);     // the code or the refresh token was refused
bool Answered(const Error& error);     // by any refusal
bool RateLimited(const Error& error);  // the cloud refuses such requests for a while

// The pause after such a refusal. Any thread may call it.
class RateLimit {
public:
    explicit RateLimit(Clock& clock) : clock(clock) {}

    void Note(const Error& failure);  // of any request
    bool Holds() const;

private:
    Clock& clock;
    mutable Mutex mutex;
    MonoTime until GUARDED_BY(mutex);
};

// "simplisafe: sensors: " and the cause.
Error Failed(std::string_view operation, const Error& cause);

struct Request {
    std::string_view Operation;  // what errors call it
    std::string Method = "GET";
    std::string Url;
    json::Value Body;  // null: none
};

// One user's connection to the cloud; api.h has the requests. It renews the access token before it
// expires. If the cloud refuses the token, it renews it and repeats the request once.
//
// Any thread may call it.
class Client {
public:
    using Keeper = driver::TokenKeeper<simplisafe::Token>;

    // `life` ends when the program stops.
    Client(Context life, std::shared_ptr<http::Client> web, simplisafe::Token token = {},
           Keeper keeper = {});

    tarnwel::Outage Outage;  // of the cloud; the systems' polls note it

    // Signs in with the code and the verifier of StartSignIn.
    Result<void> Exchange(const Context& context, const std::string& code,
                          const std::string& verifier);

    simplisafe::Token Token() const;
    Result<std::string> AccessToken(const Context& context);
    Result<int64_t> UserID(const Context& context);

    // Returns the reply's body.
    Result<std::string> Call(const Context& context, const Request& request);
    // Returns one member of the reply. Fails if it is missing, so that an empty reply never passes
    // for an empty list.
    template <class T>
    Result<T> Ask(const Context& context, const Request& request, std::string_view name) {
        TRY(const auto member, ask(context, request, name));
        T value{};
        const auto read = json::Read(member, value);
        if (!read) return Failed(request.Operation, read.error());
        return value;
    }
    // Opens a reply of unlimited length. The context only limits the wait for its start.
    Result<std::unique_ptr<Stream>> Open(const Context& context, std::string_view operation,
                                         const std::string& url);

private:
    Result<json::Value> ask(const Context& context, const Request& request, std::string_view name);
    template <class T>
    Result<T> authorized(const Context& context,
                         const std::function<Result<T>(const std::string& access)>& attempt);
    Result<std::string> accessOtherThan(const Context& context, const std::string& refused);
    Result<std::string> refresh(const Context& context);
    bool takeNewerSignIn();  // needs the turn
    Result<std::string> grant(const Context& context, std::string_view operation,
                              std::string_view shortName, json::Value form);
    Result<std::string> send(const Context& context, const Request& request, http::Header identity);
    void store(const simplisafe::Token& changed);  // needs the turn

    const Context life;
    const std::shared_ptr<http::Client> web;
    const Keeper keeper;
    // One renewal serves all callers: of two at once, one would be refused, or would save a token
    // that is already void.
    Turns grants;
    driver::SignInPause refusals;  // only for whoever has the turn

    mutable Mutex mutex;
    simplisafe::Token token GUARDED_BY(mutex);
};

// Addresses and identifiers for the cloud, which expects the maker's iOS app.
namespace setting {
using driver::Setting;

inline constexpr Setting SignIn{"TARNWEL_SIMPLISAFE_SIGN_IN", "https://auth.simplisafe.com"};
inline constexpr Setting API{"TARNWEL_SIMPLISAFE_API", "https://api.simplisafe.com/v1"};
inline constexpr Setting Audience{"TARNWEL_SIMPLISAFE_AUDIENCE", "https://api.simplisafe.com/"};
inline constexpr Setting Media{"TARNWEL_SIMPLISAFE_MEDIA", "https://media.simplisafe.com"};
inline constexpr Setting AppHub{"TARNWEL_SIMPLISAFE_APP_HUB",
                                "https://app-hub.prd.aser.simplisafe.com"};
inline constexpr Setting Events{"TARNWEL_SIMPLISAFE_EVENTS",
                                "wss://socketlink.prd.aser.simplisafe.com"};
inline constexpr Setting IdentifyType{"TARNWEL_SIMPLISAFE_IDENTIFY_TYPE",
                                      "com.simplisafe.connection.identify"};
inline constexpr Setting ClientID{"TARNWEL_SIMPLISAFE_CLIENT_ID",
                                  "42aBZ5lYrVW12jfOuu3CQROitwxg9sN5"};
inline constexpr Setting Redirect{
    "TARNWEL_SIMPLISAFE_REDIRECT",
    "com.simplisafe.mobile://auth.simplisafe.com/ios/com.simplisafe.mobile/callback"};
// The name and version of the app's sign-in library, as JSON in base64.
inline constexpr Setting SDK{"TARNWEL_SIMPLISAFE_SDK",
                             "eyJ2ZXJzaW9uIjoiMi4zLjIiLCJuYW1lIjoiQXV0aDAuc3dpZnQiLCJlbnYiOnsic3dpZ"
                             "nQiOiI1LngiLCJpT1MiOiIxNi4zIn19"};

}  // namespace setting

inline constexpr const char* UserAgent =
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) "
    "Version/15.0 Safari/605.1.15";

}  // namespace tarnwel::simplisafe
