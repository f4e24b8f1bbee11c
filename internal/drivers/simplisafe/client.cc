#include "internal/drivers/simplisafe/client.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/hash.h"
#include "platform/crypto/random.h"
#include "platform/http/form.h"

namespace tarnwel::simplisafe {
namespace {

using namespace std::chrono_literals;

constexpr size_t maxReplySize = 4 << 20;
constexpr size_t verifierOctets = 40;
constexpr size_t minVerifierSize = 43;  // RFC 7636, 4.1
constexpr size_t minBareCodeSize = 16;
constexpr Duration renewalLead = 60s;                     // before the token expires
constexpr std::chrono::seconds maxTokenLife = 24h * 365;  // so that no sum overflows

constexpr Duration rateLimitPause = 5min;

constexpr Backoff::Rule refusedSignIn{.First = 1min, .Max = 4h};

constexpr std::string_view signingIn = "sign-in";
constexpr std::string_view refreshing = "sign-in refresh";

constexpr int badRequest = 400;
constexpr int unauthorized = 401;
constexpr int forbidden = 403;

struct statusError : ErrorFields {
    statusError(std::string_view operation, int status, bool ofPlan)
        : ofSignIn(operation.starts_with(signingIn)), ofPlan(ofPlan), status(status) {}

    bool ofSignIn;
    bool ofPlan;  // the owner's plan doesn't include this
    int status;
};

Error refusal(std::string_view operation, int status, std::string_view body = "") {
    const auto reason = json::Parse(body).value_or(json::Value());
    const bool ofPlan = reason["type"].Text() == "NoRemoteManagement";
    return {Format("simplisafe: {}: {}", operation,
                   ofPlan ? "the SimpliSafe plan doesn't include remote control"
                          : Format("HTTP {}", status)),
            std::make_shared<statusError>(operation, status, ofPlan)};
}

Result<void> checkStatus(std::string_view operation, const http::Response& response) {
    if (response.Status / 100 != 2) return refusal(operation, response.Status, response.Body);
    return {};
}

http::Header bearer(const std::string& access) { return {"Authorization", "Bearer " + access}; }

// Only letters and digits, like the app's.
std::string newVerifier() {
    std::string verifier;
    while (verifier.size() < minVerifierSize) {
        verifier = EncodeBase64Url(crypto::SystemRandom().Octets(verifierOctets));
        std::erase_if(verifier, [](char c) { return c == '-' || c == '_'; });
    }
    return verifier;
}

// The longest start of the text that can be a code.
std::string_view leadingCode(std::string_view text) {
    constexpr std::string_view allowed =
        "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789._~-";
    return text.substr(0, text.find_first_not_of(allowed));
}

}  // namespace

SignIn StartSignIn() {
    const auto verifier = newVerifier();
    const auto audience = setting::Audience.Get();
    const http::Form query{
        {"audience", audience},
        {"auth0Client", setting::SDK.Get()},
        {"client_id", setting::ClientID.Get()},
        {"code_challenge", Challenge(verifier)},
        {"code_challenge_method", "S256"},
        {"device", "iPhone"},
        {"device_id", UpperCase(crypto::UuidText(crypto::RandomUuid()))},
        {"redirect_uri", setting::Redirect.Get()},
        {"response_type", "code"},
        {"scope", "offline_access email openid " + audience + "scopes/user:platform"},
    };
    return {.Address = http::WithQuery(setting::SignIn.Get() + "/authorize", query),
            .Verifier = verifier};
}

std::string Challenge(std::string_view verifier) {
    return EncodeBase64Url(crypto::Sha256(AsBytes(verifier)));
}

Result<std::string> CodeFrom(std::string_view pasted) {
    constexpr std::string_view key = "code=";
    const auto text = Trim(pasted);
    for (size_t at = text.find(key, 1); at != std::string_view::npos; at = text.find(key, at + 1)) {
        const bool parameter = text[at - 1] == '?' || text[at - 1] == '&';
        if (!parameter) continue;
        const auto code = leadingCode(text.substr(at + key.size()));
        if (!code.empty()) return std::string(code);
    }
    if (text.size() >= minBareCodeSize && leadingCode(text) == text) return std::string(text);
    return Error("simplisafe: no sign-in code in that");
}

void Describe(json::Fields& fields, Token& token) {
    fields("access_token", token.Access);
    fields("refresh_token", token.Refresh);
    fields("expires", token.Expires);
    fields("user_id", token.UserID, json::OmitEmpty);
}

bool BadLogin(const Error& error) {
    const auto* refused = As<statusError>(error);
    return refused != nullptr && refused->ofSignIn &&
           (refused->status == badRequest || refused->status == unauthorized ||
            refused->status == forbidden);
}

// True for every refusal that the next poll would get again, "too many tries" included.
static bool signInRefused(const Error& error) {
    const auto* refused = As<statusError>(error);
    return refused != nullptr && refused->ofSignIn && refused->status / 100 == 4;
}

bool Answered(const Error& error) {
    return As<statusError>(error) != nullptr || Is(error, ErrNotDone);
}

bool RateLimited(const Error& error) {
    const auto* refused = As<statusError>(error);
    return refused != nullptr && !refused->ofSignIn && !refused->ofPlan &&
           refused->status == forbidden;
}

void RateLimit::Note(const Error& failure) {
    if (!RateLimited(failure)) return;
    const MutexLock lock(mutex);
    until = clock.Now().Mono + rateLimitPause;
}

bool RateLimit::Holds() const {
    const MutexLock lock(mutex);
    return clock.Now().Mono < until;
}

Error Failed(std::string_view operation, const Error& cause) {
    return Wrap(Format("simplisafe: {}", operation), cause);
}

Client::Client(Context life, std::shared_ptr<http::Client> web, simplisafe::Token token,
               Keeper keeper)
    : life(std::move(life)),
      web(std::move(web)),
      keeper(std::move(keeper)),
      refusals(refusedSignIn),
      token(std::move(token)) {}

Result<void> Client::Exchange(const Context& context, const std::string& code,
                              const std::string& verifier) {
    const auto form = json::Value::Object({{"client_id", setting::ClientID.Get()},
                                           {"code", code},
                                           {"code_verifier", verifier},
                                           {"grant_type", "authorization_code"},
                                           {"redirect_uri", setting::Redirect.Get()}});
    {
        TRY(const auto mine, grants.Take(context));
        TRY(grant(context, signingIn, signingIn, form));
    }
    TRY(UserID(context));
    return {};
}

Token Client::Token() const {
    const MutexLock lock(mutex);
    return token;
}

Result<std::string> Client::AccessToken(const Context& context) {
    return accessOtherThan(context, "");
}

Result<int64_t> Client::UserID(const Context& context) {
    if (const auto known = Token().UserID; known != 0) return known;

    const Request check{.Operation = "authCheck", .Url = setting::API.Get() + "/api/authCheck"};
    TRY(const auto user, Ask<int64_t>(context, check, "userId"));
    if (user == 0) return Error("simplisafe: authCheck: no user");
    TRY(const auto mine, grants.Take(context));
    auto changed = Token();
    changed.UserID = user;
    store(changed);
    return user;
}

template <class T>
Result<T> Client::authorized(const Context& context,
                             const std::function<Result<T>(const std::string& access)>& attempt) {
    TRY(const auto access, AccessToken(context));
    auto outcome = attempt(access);
    const auto* refused = outcome ? nullptr : As<statusError>(outcome.error());
    if (refused == nullptr || refused->status != unauthorized) return outcome;

    TRY(const auto renewed, accessOtherThan(context, access));
    return attempt(renewed);
}

Result<std::string> Client::Call(const Context& context, const Request& request) {
    return authorized<std::string>(
        context, [&](const std::string& access) { return send(context, request, bearer(access)); });
}

Result<json::Value> Client::ask(const Context& context, const Request& request,
                                std::string_view name) {
    TRY(const auto body, Call(context, request));
    const auto reply = Trim(body).empty() ? json::Value() : json::Parse(body);
    if (!reply) return Failed(request.Operation, reply.error());
    const auto& member = (*reply)[name];
    if (member.IsNull()) return Failed(request.Operation, Errorf("no {} in the reply", name));
    return member;
}

Result<std::unique_ptr<Stream>> Client::Open(const Context& context, std::string_view operation,
                                             const std::string& url) {
    using Body = std::unique_ptr<Stream>;
    return authorized<Body>(context, [&](const std::string& access) -> Result<Body> {
        auto response = web->Open(
            context, {.Url = url, .Headers = {{"User-Agent", UserAgent}, bearer(access)}});
        if (!response) return Failed(operation, response.error());
        TRY(checkStatus(operation, response->Head));
        return std::move(response->Body);
    });
}

Result<std::string> Client::accessOtherThan(const Context& context, const std::string& refused) {
    const auto usable = [&]() -> std::optional<std::string> {
        auto current = Token();
        const bool fresh = context.Time().Now().Wall + renewalLead < current.Expires;
        if (!fresh || current.Access.empty() || current.Access == refused) return std::nullopt;
        return std::move(current.Access);
    };
    if (auto token = usable()) return *std::move(token);
    TRY(const auto mine, grants.Take(context));
    if (auto token = usable()) return *std::move(token);
    return refresh(context);
}

Result<std::string> Client::refresh(const Context& context) {
    if (refusals.WasRefused() && takeNewerSignIn()) refusals.End();
    TRY(refusals.MayTry(context.Time().Now().Mono));
    const auto refreshToken = Token().Refresh;
    if (refreshToken.empty()) return refusal(refreshing, unauthorized);

    const driver::Grace grace(context, life);
    auto renewed = grant(grace.Ctx(), refreshing, "refresh",
                         json::Value::Object({{"client_id", setting::ClientID.Get()},
                                              {"grant_type", "refresh_token"},
                                              {"refresh_token", refreshToken}}));
    if (renewed) {
        refusals.End();
    } else if (signInRefused(renewed.error())) {
        refusals.Refused(renewed.error(), context.Time().Now().Mono);
    }
    return renewed;
}

bool Client::takeNewerSignIn() {
    const auto saved = keeper.Load ? keeper.Load() : simplisafe::Token();
    const MutexLock lock(mutex);
    if (saved.Refresh.empty() || saved.Refresh == token.Refresh) return false;
    token = saved;
    return true;
}

// Requests tokens, stores them and returns the access token.
Result<std::string> Client::grant(const Context& context, std::string_view operation,
                                  std::string_view shortName, json::Value form) {
    const Request request{.Operation = operation,
                          .Method = "POST",
                          .Url = setting::SignIn.Get() + "/oauth/token",
                          .Body = std::move(form)};
    TRY(const auto body, send(context, request, {"Auth0-Client", setting::SDK.Get()}));
    const auto reply = json::Parse(body).value_or(json::Value());
    const auto& access = reply["access_token"].Text();
    if (access.empty()) return Failed(shortName, Error("no token in the reply"));

    const std::chrono::seconds lifetime(reply["expires_in"].Whole().value_or(0));
    auto changed = Token();
    changed.Access = access;
    if (const auto& next = reply["refresh_token"].Text(); !next.empty()) changed.Refresh = next;
    changed.Expires = context.Time().Now().Wall + std::clamp(lifetime, 0s, maxTokenLife);
    store(changed);
    return access;
}

Result<std::string> Client::send(const Context& context, const Request& request,
                                 http::Header identity) {
    http::ClientRequest sent{
        .Method = request.Method,
        .Url = request.Url,
        .Headers = {{"User-Agent", UserAgent}, {"Accept", "application/json"}, std::move(identity)},
        .MaxBodySize = maxReplySize,
    };
    if (!request.Body.IsNull()) {
        sent.Headers.Add("Content-Type", "application/json; charset=utf-8");
        sent.Body = json::Encode(request.Body);
    }
    auto response = web->Do(context, sent);
    if (!response) return Failed(request.Operation, response.error());
    TRY(checkStatus(request.Operation, *response));
    return std::move(response->Body);
}

void Client::store(const simplisafe::Token& changed) {
    {
        const MutexLock lock(mutex);
        token = changed;
    }
    if (keeper.Save) keeper.Save(changed);
}

}  // namespace tarnwel::simplisafe
