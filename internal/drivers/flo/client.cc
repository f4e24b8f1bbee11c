#include "internal/drivers/flo/client.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/setting.h"

namespace tarnwel::flo {

struct Client::request {
    std::string_view operation;  // for errors
    std::string method;
    std::string url;
    json::Value body;
};

namespace {

using namespace std::chrono_literals;
using json::Value;

constexpr driver::Setting apiHost{"TARNWEL_FLO_API", "https://api-gw.meetflo.com"};
constexpr driver::Setting legacyHost{"TARNWEL_FLO_LOGIN", "https://api.meetflo.com"};
constexpr driver::Setting tokenHost{"TARNWEL_FLO_TOKENS",
                                    "https://4j1gkf0vji.execute-api.us-east-2.amazonaws.com"};
constexpr driver::Setting webOrigin{"TARNWEL_FLO_ORIGIN", "https://user.meetflo.com"};
constexpr driver::Setting clientID{"TARNWEL_FLO_CLIENT_ID", "6qn9pep31dglq6ed4fvlq6rp5t"};

constexpr auto userAgent =
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_2) AppleWebKit/537.36 "
    "(KHTML, like Gecko) Chrome/79.0.3945.117 Safari/537.36";

constexpr size_t maxAnswerSize = 4 << 20;
constexpr auto pingPeriod = 50s;
constexpr Backoff::Rule refusedSignIn{.First = 15min, .Max = 4h};
constexpr int tooManyTries = 429;
constexpr int64_t usualLifetime = 3600;  // in seconds, as the next ones
constexpr int64_t expiryMargin = 60;
constexpr int64_t maxSeconds = int64_t{1} << 40;  // sums of such numbers don't overflow
constexpr double noReading = 212;                 // °F, and anything above
constexpr double usualLowBattery = 20;

struct StatusError : ErrorFields {
    explicit StatusError(int code) : Code(code) {}
    int Code;
};

int statusOf(const Error& error) {
    const auto* status = As<StatusError>(error);
    return status != nullptr ? status->Code : 0;
}

std::string api(const std::string& path) { return apiHost.Get() + "/api/v2" + path; }
std::string deviceURL(const std::string& id) { return api("/devices/" + http::EscapePath(id)); }

int64_t seconds(const Value& number) {
    return std::clamp<int64_t>(number.Whole().value_or(0), 0, maxSeconds);
}

// Fails if a member has the wrong type: read as false, it could silence an alarm.
Result<Info> readInfo(const Value& document) {
    Info info;
    std::string_view mistyped;
    const auto read = [&](std::string_view path, auto& into) {
        const auto* value = &document;
        bool isObject = true;
        for (const auto name : Split(path, '.')) {
            isObject = isObject && (value->IsNull() || value->Is() == json::Kind::Object);
            value = &(*value)[name];
        }
        if (!isObject || !json::Read(*value, into)) mistyped = path;
    };
    read("id", info.ID);
    read("macAddress", info.MAC);
    read("nickname", info.Nickname);
    read("deviceType", info.DeviceType);
    read("deviceModel", info.DeviceModel);
    read("serialNumber", info.Serial);
    read("fwVersion", info.Firmware);
    read("isConnected", info.Connected);
    read("location.id", info.Location);
    read("valve.target", info.ValveTarget);
    read("valve.lastKnown", info.ValveLastKnown);
    read("telemetry.current.tempF", info.TempF);
    read("telemetry.current.humidity", info.Humidity);
    read("notifications.pending.criticalCount", info.CriticalCount);
    read("battery.level", info.BatteryLevel);
    read("hardwareThresholds.battery.okMin", info.BatteryOKMin);
    read("fwProperties.telemetry_water", info.Water);
    if (!mistyped.empty()) return Errorf("{} has the wrong type", mistyped);
    return info;
}

}  // namespace

Kind KindFor(std::string_view deviceType) {
    if (deviceType.starts_with("flo_device")) return Kind::Shutoff;
    return deviceType == "puck_oem" ? Kind::Detector : Kind::Unknown;
}

std::string_view KindText(Kind kind) {
    if (kind == Kind::Shutoff) return "shutoff";
    return kind == Kind::Detector ? "detector" : "";
}

std::optional<double> Info::Celsius() const {
    if (!TempF || *TempF >= noReading) return std::nullopt;
    return (*TempF - 32) * 5 / 9;
}

std::optional<bool> Info::Alert() const {
    if (!CriticalCount) return std::nullopt;
    return *CriticalCount > 0;
}

bool Info::LowBattery() const {
    return BatteryLevel && *BatteryLevel < (BatteryOKMin > 0 ? BatteryOKMin : usualLowBattery);
}

void Describe(json::Fields& fields, Session& session) {
    fields("token", session.Token);
    fields("expires", session.Expires);
    fields("refresh", session.Refresh, json::OmitEmpty);
    fields("user_id", session.UserID);
    fields("sso", session.SSO, json::OmitEmpty);
}

bool BadLogin(const Error& error) {
    const int status = statusOf(error);
    return status == 400 || status == 401 || status == 403;
}

bool Answered(const Error& error) { return statusOf(error) != 0; }

Client::Client(const driver::World& world, driver::SavedAccess<Login> login)
    : web(world.NewClient({})), login(std::move(login)), refusals(refusedSignIn) {}

// Operations

// An empty or partial answer must not count as an account without devices.
Result<std::vector<Location>> Client::Locations(const Context& context) {
    TRY(const auto session, Session(context));
    const auto url = api("/users/" + http::EscapePath(session.UserID) + "?expand=locations");
    TRY(const auto user, call(context, {"locations", "GET", url}));
    std::vector<Location> locations;
    const auto& homes = user["locations"];
    bool isWhole = homes.Is() == json::Kind::List;
    for (const auto& home : homes.Items()) {
        auto& location = locations.emplace_back(Location{.ID = home["id"].Text()});
        isWhole = isWhole && home["devices"].Is() == json::Kind::List;
        for (const auto& device : home["devices"].Items()) {
            location.Devices.push_back(device["id"].Text());
            isWhole = isWhole && !location.Devices.back().empty();
        }
    }
    if (!isWhole) return Error("flo: locations: the answer lists no devices");
    return locations;
}

Result<Info> Client::Device(const Context& context, const std::string& id) {
    TRY(const auto document, call(context, {"device", "GET", deviceURL(id)}));
    auto info = readInfo(document);
    if (!info) return Wrap("flo: device", info.error());
    if (info->ID.empty()) return Error("flo: device: the answer names no device");
    return info;
}

Result<void> Client::SetValve(const Context& context, const std::string& id, bool open) {
    const auto body =
        Value::Object({{"valve", Value::Object({{"target", open ? "open" : "closed"}})}});
    TRY(call(context, {"valve", "POST", deviceURL(id), body}));
    return {};
}

Result<void> Client::Ping(const Context& context) {
    {
        TRY(const auto mine, turns.Take(context));
        const auto now = context.Time().Now().Mono;
        if (pinged && now - *pinged < pingPeriod) return {};
        pinged = now;
    }
    const auto answer = call(context, {"presence", "POST", api("/presence/me")});
    // Nobody reads the answer.
    if (!answer && !Is(answer.error(), json::ErrSyntax)) return answer.error();
    return {};
}

// Requests

Result<Value> Client::send(const Context& context, const request& asked,
                           const flo::Session& as) const {
    const auto origin = webOrigin.Get();
    http::ClientRequest sent{.Method = asked.method,
                             .Url = asked.url,
                             .Headers = {{"Accept", "application/json, text/plain, */*"},
                                         {"Content-Type", "application/json;charset=UTF-8"},
                                         {"Origin", origin},
                                         {"Referrer", origin + "/home"},
                                         {"User-Agent", userAgent}},
                             .Body = asked.body.IsNull() ? "" : json::Encode(asked.body),
                             .MaxBodySize = maxAnswerSize};
    if (!as.Token.empty()) sent.Headers.Set("Authorization", (as.SSO ? "Bearer " : "") + as.Token);

    const auto prefix = Format("flo: {}", asked.operation);
    const auto answer = web->Do(context, sent);
    if (!answer) return Wrap(prefix, answer.error());
    if (answer->Status / 100 != 2) {
        return Error(Format("{}: HTTP {}", prefix, answer->Status),
                     std::make_shared<StatusError>(answer->Status));
    }
    if (Trim(answer->Body).empty()) return Value();
    auto document = json::Parse(answer->Body);
    if (!document) return Wrap(prefix, document.error());
    return document;
}

Result<Value> Client::call(const Context& context, const request& asked) {
    TRY(const auto first, Session(context));
    auto answer = send(context, asked, first);
    if (answer || statusOf(answer.error()) != 401) return answer;
    TRY(const auto second, Session(context, first.Token));
    return send(context, asked, second);
}

// Sessions

Result<Session> Client::Session(const Context& context, const std::string& refused) {
    TRY(const auto mine, turns.Take(context));
    const auto now = context.Time().Now();
    const auto isValid = [&] {
        const auto& last = login->Session;
        return !last.Token.empty() && last.Token != refused && now.Wall < last.Expires;
    };
    if (!isValid() && login.Renew()) refusals.End();
    if (isValid()) return login->Session;

    TRY(refusals.MayTry(now.Mono));
    TRY(const auto fresh, renew(context));
    refusals.End();
    login.Learn([&](Login& to) { to.Session = fresh; });
    return fresh;
}

Result<Session> Client::renew(const Context& context) {
    const auto& old = login->Session;
    if (!old.SSO || old.Refresh.empty()) return signIn(context);

    auto fresh =
        ssoToken(context, "Moen SSO refresh",
                 Value::Object({{"grant_type", "refresh_token"}, {"refresh_token", old.Refresh}}));
    if (!fresh) return context.Ended() ? fresh : signIn(context);
    if (fresh->Refresh.empty()) fresh->Refresh = old.Refresh;
    fresh->UserID = old.UserID;
    return fresh;
}

// An account that has never used the newer service tries the older one first.
Result<Session> Client::signIn(const Context& context) {
    std::optional<Error> legacyFailure;
    if (!login->Session.SSO) {
        const auto fresh = legacyLogin(context);
        if (fresh || context.Ended()) return fresh;
        legacyFailure = fresh.error();
    }

    const auto fresh = ssoLogin(context);
    if (fresh) return fresh;
    // While the older service takes no more tries, nobody knows whether it has the account.
    const bool isLegacyFull = legacyFailure && statusOf(*legacyFailure) == tooManyTries;
    const auto& why = isLegacyFull ? *legacyFailure : fresh.error();
    if (BadLogin(why) || statusOf(why) == tooManyTries) {
        refusals.Refused(why, context.Time().Now().Mono);
    } else if (legacyFailure) {
        return Error(Format("{} (the legacy login: {})", why, *legacyFailure), why);
    }
    return why;
}

Result<Session> Client::legacyLogin(const Context& context) const {
    TRY(const auto answer,
        send(context,
             {"login", "POST", legacyHost.Get() + "/api/v1/users/auth",
              Value::Object({{"username", login->Email}, {"password", login->Password}})}));
    const auto& payload = answer["tokenPayload"];
    const auto expiry = seconds(payload["timestamp"]) + seconds(answer["tokenExpiration"]);
    const flo::Session fresh{.Token = answer["token"].Text(),
                             .Expires = FromUnix(expiry - expiryMargin),
                             .UserID = payload["user"]["user_id"].Text()};
    if (fresh.Token.empty() || fresh.UserID.empty()) return Error("flo: login gave no token");
    return fresh;
}

Result<Session> Client::ssoLogin(const Context& context) const {
    TRY(auto fresh,
        ssoToken(context, "Moen SSO login",
                 Value::Object({{"username", login->Email}, {"password", login->Password}})));
    fresh.UserID = login->Session.UserID;
    if (!fresh.UserID.empty()) return fresh;

    TRY(const auto user, send(context, {"users/me", "GET", api("/users/me")}, fresh));
    fresh.UserID = user["id"].Text();
    if (fresh.UserID.empty()) return Error("flo: users/me gave no ID");
    return fresh;
}

Result<Session> Client::ssoToken(const Context& context, std::string_view operation,
                                 Value grant) const {
    grant.Set("client_id", clientID.Get());
    TRY(const auto answer,
        send(context, {operation, "POST", tokenHost.Get() + "/prod/v1/oauth2/token", grant}));
    const auto& token = answer["token"].IsNull() ? answer : answer["token"];
    if (token["access_token"].Text().empty()) {
        return Errorf("flo: {} gave no access token", operation);
    }
    const auto lifetime = seconds(token["expires_in"]);
    const auto expiry =
        UnixSeconds(context.Time().Now().Wall) + (lifetime > 0 ? lifetime : usualLifetime);
    return flo::Session{.Token = token["access_token"].Text(),
                        .Expires = FromUnix(expiry - expiryMargin),
                        .Refresh = token["refresh_token"].Text(),
                        .SSO = true};
}

}  // namespace tarnwel::flo
