#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "internal/driver/kit/renewal.h"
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
bool RateLimited(const Error& error);  // the cloud refuses all requests for a while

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
    using Keeper = driver::AccountKeeper<simplisafe::Token>;

    // `life` ends when the program stops.
    Client(Context life, std::shared_ptr<http::Client> web, simplisafe::Token token = {},
           Keeper keeper = {});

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
    bool takeNewerSignIn();  // call only within `renewal`, which also guards `refusals`
    Result<std::string> grant(const Context& context, std::string_view operation,
                              std::string_view shortName, json::Value form);
    Result<std::string> send(const Context& context, const Request& request, http::Header identity);
    void store(const simplisafe::Token& changed);  // call only within `renewal`

    const Context life;
    const std::shared_ptr<http::Client> web;
    const Keeper keeper;
    driver::Renewal renewal;
    driver::SignInPause refusals;

    mutable Mutex mutex;
    simplisafe::Token token GUARDED_BY(mutex);
};

}  // namespace tarnwel::simplisafe
