#include "internal/drivers/ring/cloud/client.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/crypto/random.h"
#include "platform/websocket/client.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;

constexpr const char* userAgent = "android:com.ringapp";
constexpr const char* jsonType = "application/json";
constexpr int apiVersion = 11;

constexpr size_t maxTokenReplySize = 64 << 10;
constexpr size_t maxErrorBodySize = 120;
constexpr std::chrono::seconds defaultLifetime = 1h;
constexpr std::chrono::seconds maxLifetime = 365 * 24h;
constexpr auto renewEarly = 60s;
constexpr Backoff::Rule refusedSignIn{.First = 1min, .Max = 4h};

constexpr int statusOK = 200;
constexpr int minFailureStatus = 300;
constexpr int statusBadRequest = 400;
constexpr int statusUnauthorized = 401;
constexpr int statusNotFound = 404;
constexpr int statusCodeWanted = 412;

Error httpError(int status, std::string_view body) {
    body = Trim(body);
    const auto line = OneLine(CutUtf8(body.substr(0, body.find('\n')), maxErrorBodySize));
    return {Format("ring: HTTP {} {}", status, line), std::make_shared<HTTPError>(status)};
}

Error codeWanted(const json::Value& reply) {
    const auto way = OneLine(reply["tsv_state"].Text());
    auto fields = std::make_shared<CodeWanted>();
    if (way == "totp") {
        fields->Prompt = "the code from your authenticator app";
    } else if (!way.empty()) {
        fields->Prompt = Format("the code sent to {} by {}", OneLine(reply["phone"].Text()), way);
    } else {
        fields->Prompt = "the code sent to your text or email";
    }
    return {Format("{}: {}", ErrNeed2FA.Text, fields->Prompt), fields, ErrNeed2FA};
}

Result<void> checkGrant(int status, const json::Value& reply) {
    const auto& error = reply["error"].Text();
    const auto& description = reply["error_description"].Text();
    if (status == statusCodeWanted) return codeWanted(reply);
    if (status == statusBadRequest && error.starts_with("Verification Code")) return ErrWrongCode;
    if (description == "too many requests from dependency service") {
        return Error("ring: too many codes asked for; Ring allows 10 in 10 minutes",
                     std::make_shared<HTTPError>(status));
    }
    if (status != statusOK) return httpError(status, error + ' ' + description);
    if (reply["access_token"].Text().empty() || reply["refresh_token"].Text().empty()) {
        return Error("ring: token reply without tokens");
    }
    return {};
}

std::chrono::seconds lifetimeOf(const json::Value& reply) {
    const std::chrono::seconds told(reply["expires_in"].Whole().value_or(0));
    return told < 1s ? defaultLifetime : std::min(told, maxLifetime);
}

bool isSignedOut(const Result<std::string>& granted) {
    const int status = granted ? 0 : HTTPStatusOf(granted.error());
    return status == statusBadRequest || status == statusUnauthorized;
}

// True for every refusal that the next poll would get again. That includes a request for a code and
// "too many tries".
bool isRefusal(const Error& error) {
    return HTTPStatusOf(error) / 100 == 4 || Is(error, ErrNeed2FA) || Is(error, ErrWrongCode);
}

http::ClientRequest jsonRequest(std::string_view method, const std::string& address,
                                const json::Value& body) {
    http::ClientRequest request{
        .Method = std::string(method), .Url = address, .Headers = {{"Accept", jsonType}}};
    if (!body.IsNull()) {
        request.Headers.Add("Content-Type", jsonType);
        request.Body = json::Encode(body);
    }
    return request;
}

}  // namespace

int HTTPStatusOf(const Error& error) {
    const auto* fields = As<HTTPError>(error);
    return fields != nullptr ? fields->Status : 0;
}

std::string NewHardwareID() { return crypto::UuidText(crypto::RandomUuid()); }

json::Value installationMetadata() {
    return json::Value::Object({{"api_version", apiVersion}, {"device_model", "Tarnwel Helper"}});
}

Client::Client(std::shared_ptr<http::Client> web, std::string hardwareID, std::string refreshToken,
               Dial dial)
    : HardwareID(std::move(hardwareID)),
      web(std::move(web)),
      dial(std::move(dial)),
      refusals(refusedSignIn),
      refresh(std::move(refreshToken)) {}

Result<void> Client::Login(const Context& context, const std::string& email,
                           const std::string& password, const std::string& code) {
    const auto form = json::Value::Object(
        {{"grant_type", "password"}, {"username", email}, {"password", password}});
    TRY(const auto mine, grants.Take(context));
    TRY(grant(context, form, code));
    refusals.End();
    return {};
}

std::string Client::RefreshToken() const {
    const MutexLock lock(mutex);
    return refresh;
}

void Client::KeepTokenWith(TokenKeeper newKeeper) {
    const MutexLock lock(mutex);
    keeper = std::move(newKeeper);
}

TokenKeeper Client::tokenKeeper() const {
    const MutexLock lock(mutex);
    return keeper;
}

void Client::SetLife(std::optional<Context> newLife) {
    const MutexLock lock(mutex);
    life = std::move(newLife);
}

Context Client::lifeOr(const Context& caller) const {
    const MutexLock lock(mutex);
    return life.value_or(caller);
}

// Returns the new access token.
Result<std::string> Client::grant(const Context& context, json::Value form,
                                  const std::string& code) {
    form.Set("client_id", setting::ClientID.Get());
    form.Set("scope", "client");
    auto request = jsonRequest("POST", setting::OAuth.Get() + "/oauth/token", form);
    request.Headers.Add("2fa-support", "true");
    request.Headers.Add("2fa-code", code);  // even if empty
    request.Headers.Add("hardware_id", HardwareID);
    request.Headers.Add("User-Agent", userAgent);
    request.MaxBodySize = maxTokenReplySize;

    const driver::Grace grace(context, lifeOr(context));
    TRY(const auto response, web->Do(grace.Ctx(), request));
    const auto reply = json::Parse(response.Body).value_or(json::Value());
    TRY(checkGrant(response.Status, reply));
    {
        const MutexLock lock(mutex);
        access = reply["access_token"].Text();
        refresh = reply["refresh_token"].Text();
        expires = context.Time().Now().Mono + lifetimeOf(reply) - renewEarly;
    }
    if (const auto save = tokenKeeper().Save) save(reply["refresh_token"].Text());
    return reply["access_token"].Text();
}

Result<std::string> Client::renew(const Context& context) {
    const auto grantFor = [&](const std::string& token) {
        return grant(
            context,
            json::Value::Object({{"grant_type", "refresh_token"}, {"refresh_token", token}}), "");
    };
    if (RefreshToken().empty()) return ErrNotLoggedIn;
    const auto now = context.Time().Now().Mono;
    if (refusals.WasRefused() && takeStoredToken()) refusals.End();
    TRY(refusals.MayTry(now));

    auto granted = grantFor(RefreshToken());
    if (isSignedOut(granted) && takeStoredToken()) granted = grantFor(RefreshToken());
    if (isSignedOut(granted)) granted = ErrNotLoggedIn;
    if (granted) {
        refusals.End();
    } else if (Is(granted.error(), ErrNotLoggedIn) || isRefusal(granted.error())) {
        refusals.Refused(granted.error(), now);
    }
    return granted;
}

bool Client::takeStoredToken() {
    const auto load = tokenKeeper().Load;
    auto stored = load ? load() : "";
    const MutexLock lock(mutex);
    if (stored.empty() || stored == refresh) return false;
    refresh = std::move(stored);
    return true;
}

Result<std::string> Client::accessToken(const Context& context, const std::string& refused) {
    const auto usable = [&]() -> std::optional<std::string> {
        const MutexLock lock(mutex);
        if (access.empty() || access == refused) return std::nullopt;
        if (context.Time().Now().Mono >= expires) return std::nullopt;
        return access;
    };
    if (auto token = usable()) return *std::move(token);
    TRY(const auto mine, grants.Take(context));
    if (auto token = usable()) return *std::move(token);
    return renew(context);
}

Result<http::Response> Client::send(const Context& context, http::ClientRequest request,
                                    bool mayRegister) {
    request.Headers.Add("hardware_id", HardwareID);
    request.Headers.Add("User-Agent", userAgent);
    const auto sessionIsForgotten = [&](const http::Response& response) {
        return response.Status == statusNotFound &&
               request.Url.starts_with(setting::API.Get() + "/clients_api/") &&
               response.Body.find(HardwareID) != std::string::npos;
    };

    std::string refused;
    for (;;) {
        TRY(const auto token, accessToken(context, refused));
        request.Headers.Set("Authorization", "Bearer " + token);
        TRY(auto response, web->Do(context, request));

        if (response.Status < minFailureStatus) return response;
        if (response.Status == statusUnauthorized && refused.empty()) {
            refused = token;
        } else if (mayRegister && sessionIsForgotten(response)) {
            TRY(Session(context));
            mayRegister = false;
        } else {
            return httpError(response.Status, response.Body);
        }
    }
}

Result<std::string> Client::Do(const Context& context, std::string_view method,
                               const std::string& address, const json::Value& body) {
    TRY(auto response, send(context, jsonRequest(method, address, body), /*mayRegister=*/true));
    return std::move(response.Body);
}

Result<Picture> Client::ImageAt(const Context& context, const std::string& address) {
    TRY(const auto response, send(context, {.Url = address, .Headers = {{"Accept", "image/jpeg"}}},
                                  /*mayRegister=*/true));
    Picture picture{.JPEG = Copy(AsBytes(response.Body))};
    if (const auto millis = ParseNumber(response.Headers.Get("x-time-millis")).value_or(0);
        millis > 0) {
        picture.Taken = FromUnix(millis / 1000, millis % 1000 * 1'000'000);
    }
    return picture;
}

Result<std::unique_ptr<ws::Conn>> Client::OpenSocket(const Context& context,
                                                     const std::string& address) const {
    const http::HeaderList headers{{"User-Agent", userAgent}};
    return dial ? dial(context, address, headers) : ws::Dial(context, address, headers);
}

Result<void> Client::Session(const Context& context) {
    const auto device = json::Value::Object(
        {{"hardware_id", HardwareID}, {"metadata", installationMetadata()}, {"os", "android"}});
    TRY(send(context,
             jsonRequest("POST", setting::API.Get() + "/clients_api/session",
                         json::Value::Object({{"device", device}})),
             /*mayRegister=*/false));

    MutexLock lock(mutex);
    const auto tell = onSession;
    lock.Unlock();
    if (tell) tell();
    return {};
}

void Client::OnSession(std::function<void()> function) {
    const MutexLock lock(mutex);
    onSession.swap(function);
}

}  // namespace tarnwel::ring
