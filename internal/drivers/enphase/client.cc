/*
 * Talks to one gateway and, for newer firmware, to the Enlighten cloud that issues its tokens.
 * Read is the main path: renew looks after the token, get fetches the production page, and
 * ParseProduction or ParseSum turns it into a Reading. An empty Pin in the access record means
 * plain HTTP without a token; otherwise get uses HTTPS and sends the token, which signIn fetches
 * and stores. lastTried and lastAnswered hold back sign-ins. After a failure the caller asks
 * WasAddedAgain, which takes over a record saved in the meantime.
 */
#include "internal/drivers/enphase/client.h"

#include <algorithm>

#include "base/base64.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/setting.h"
#include "platform/http/form.h"
#include "platform/json/record.h"
#include "platform/net/tcp.h"
#include "platform/tls/connection.h"
#include "platform/xml/xml.h"

namespace tarnwel::enphase {
namespace {

using namespace std::chrono_literals;

constexpr driver::Setting loginHost{"TARNWEL_ENPHASE_LOGIN", "https://enlighten.enphaseenergy.com"};
constexpr driver::Setting tokenHost{"TARNWEL_ENPHASE_TOKENS", "https://entrez.enphaseenergy.com"};

constexpr uint16_t httpsPort = 443;
constexpr auto probeTimeout = 10s;
constexpr auto requestTimeout = 15s;
constexpr const char* productionPath = "/production.json";
constexpr const char* sumPath = "/api/v1/production";
constexpr int movedPermanently = 301;
constexpr size_t maxAnswerSize = 1 << 20;
constexpr auto betweenLogins = 1h;
constexpr Duration maxRenewalLead = std::chrono::days(7);
constexpr int renewalPart = 4;  // of a token's life

constexpr ErrorKind errRefused{"enphase: refused by Enlighten"};

Result<http::Response> post(const Context& context, http::Client& cloud, std::string_view step,
                            std::string url, std::string_view type, std::string body) {
    auto answer = cloud.Do(context, {.Method = "POST",
                                     .Url = std::move(url),
                                     .Headers = {{"Content-Type", std::string(type)}},
                                     .Body = std::move(body),
                                     .MaxBodySize = maxAnswerSize});
    if (!answer) return Wrap(Format("enphase: Enlighten {}", step), answer.error());
    return answer;
}

// A server error (5xx) is no refusal.
Error refusal(int status, std::string text) {
    // Also used for an answer below 400 that lacks what was asked for: a 200 without a session is
    // marked errRefused, a 503 is not. signIn starts its hour of silence only for a marked error.
    return status < 500 ? Error(std::move(text), errRefused) : Error(std::move(text));
}

// Derives from Meter so that assigning one to an optional Meter keeps just the two numbers.
// ParseProduction relies on that when it compares net and total consumption, whose measurement
// names differ.
struct meter : Meter {
    std::string type;
    std::string measurement;
    int64_t activeCount = 0;
};

struct meters {
    std::vector<meter> production;
    std::vector<meter> consumption;
};

void Describe(json::Fields& fields, meter& one) {
    fields("type", one.type);
    fields("measurementType", one.measurement);
    fields("activeCount", one.activeCount);
    fields("wNow", one.Watts);
    fields("whLifetime", one.LifetimeWh);
}

void Describe(json::Fields& fields, meters& all) {
    fields("production", all.production);
    fields("consumption", all.consumption);
}

}  // namespace

int64_t Info::Major() const {
    std::string_view text = Software;
    // find_first_not_of gives npos for a text that is empty or has only these letters; min turns
    // that into the whole length, as remove_prefix past the end is undefined. "D7.0.88" becomes
    // "7.0.88", and the next line takes "7".
    text.remove_prefix(std::min(text.size(), text.find_first_not_of("DRdr")));
    return ParseNumber(text.substr(0, text.find('.'))).value_or(0);
}

Result<Info> ParseInfo(std::string_view xml) {
    const auto root = xml::Parse(xml);
    if (!root) return Wrap("enphase: info.xml", root.error());
    Info info{OneLine(root->TextOf("device/sn")), OneLine(root->TextOf("device/software"))};
    if (info.Serial.empty()) return Error("enphase: info.xml has no serial number");
    return info;
}

Result<Reading> ParseProduction(std::string_view json) {
    const auto all = json::Decode<meters>(json);
    if (!all) return Wrap("enphase: production.json", all.error());

    // A separate meter is more exact than the sum of the inverters' reports.
    std::optional<Meter> measured, reported;
    for (const auto& one : all->production) {
        // With several matches the last one wins. A meter with activeCount 0 is passed over, so
        // that the inverters' sum is used instead.
        if (one.type == "eim" && one.activeCount > 0) measured = one;
        if (one.type == "inverters") reported = one;
    }
    if (!measured && !reported) return Error("enphase: production.json has no production");

    Reading reading{.Production = measured ? *measured : *reported};
    reading.Production.Watts = std::max(reading.Production.Watts, 0.0);
    std::optional<Meter> net;
    for (const auto& one : all->consumption) {
        if (one.activeCount == 0) continue;
        if (one.measurement == "total-consumption") reading.Consumption = one;
        if (one.measurement == "net-consumption") net = one;
    }
    // Firmware 8.3.5433 tells the net consumption as the total one too.
    if (reading.Consumption && net == reading.Consumption) {
        // The total is net plus production: while 3000 W are made and both entries say -1200 W,
        // the home uses 1800 W. Production was raised to at least 0 above, so a small negative
        // reading at night doesn't lower the sum.
        reading.Consumption->Watts += reading.Production.Watts;
        reading.Consumption->LifetimeWh += reading.Production.LifetimeWh;
    }
    return reading;
}

Result<Reading> ParseSum(std::string_view json) {
    const auto panels = json::Parse(json).value_or(json::Value());
    const auto watts = panels["wattsNow"].Real();
    if (!watts) return Error("enphase: api/v1/production has no watts");
    return Reading{.Production = {.Watts = std::max(*watts, 0.0),
                                  .LifetimeWh = panels["wattHoursLifetime"].Real().value_or(0)}};
}

std::optional<WallTime> RenewalTime(std::string_view token) {
    const auto parts = Split(token, '.');
    if (parts.size() != 3) return std::nullopt;
    const auto claims = DecodeBase64Url(parts[1].substr(0, parts[1].find_last_not_of('=') + 1));
    if (!claims) return std::nullopt;
    const auto told = json::Parse(AsText(*claims)).value_or(json::Value());
    const auto expiry = told["exp"].Whole().value_or(0);
    if (expiry <= 0) return std::nullopt;
    const auto issued = std::max(FromUnix(told["iat"].Whole().value_or(0)), FromUnix(0));
    const auto end = FromUnix(expiry);
    // A quarter of a 365-day token is 91 days, so the week applies and it's renewed 7 days before
    // its end; a 12-hour token is renewed 3 hours before.
    return end - std::min(maxRenewalLead, (end - issued) / renewalPart);
}

// The members initialize in the order of their declaration: pin reads access, and lan takes its
// trust from pin, so reordering them in the class would break this.
Client::Client(const driver::World& world, driver::SavedAccess<Access> known)
    : world(world),
      access(std::move(known)),
      pin(access->Pin, Error("enphase: the gateway's certificate changed; add it again")),
      // Without a pin any certificate would be accepted, and a redirect could lead to one.
      lan(world.NewClient({.Limit = requestTimeout, .Trust = pin.Trust(), .Redirects = 0})) {}

Result<http::Response> Client::get(const Context& context, const std::string& path) const {
    const bool secure = !access->Pin.empty();
    http::ClientRequest request{
        .Url = Format("{}://{}{}", secure ? "https" : "http", driver::URLHost(access->Host), path),
        .MaxBodySize = maxAnswerSize};
    // The token goes out only over a pinned connection, never over plain HTTP.
    if (secure && !access->Token.empty()) {
        request.Headers.Set("Authorization", "Bearer " + access->Token);
    }
    auto answer = lan->Do(context, request);
    if (!answer) return Wrap("enphase: " + path, answer.error());
    // As no redirects are followed, the 301 of a gateway that moved to HTTPS arrives here as an
    // ordinary answer.
    if (!secure && answer->Status == movedPermanently) {
        return Error(
            "enphase: the gateway has new firmware, which needs your Enlighten email and "
            "password; add it again");
    }
    return answer;
}

Result<Info> Client::GetInfo(const Context& context) const {
    TRY(const auto answer, get(context, "/info.xml"));
    if (answer.Status != 200) return Errorf("enphase: info.xml: HTTP {}", answer.Status);
    return ParseInfo(answer.Body);
}

Result<Reading> Client::Read(const Context& context) {
    const bool secure = !access->Pin.empty();
    // Fails only when there is no token at all and none can be had.
    if (secure) TRY(renew(context));
    auto answer = get(context, productionPath);
    // A refused token is kept: without the cloud there is no other, and the gateway may accept it
    // again.
    if (secure && answer && answer->Status == 401) {
        TRY(signIn(context));
        answer = get(context, productionPath);
    }
    TRY(answer);
    if (answer->Status != 200) {
        return Errorf("enphase: production.json: HTTP {}", answer->Status);
    }
    if (!Trim(answer->Body).starts_with('<')) return ParseProduction(answer->Body);
    // Firmware 3 has only a web page there.
    TRY(answer, get(context, sumPath));
    if (answer->Status != 200) return Errorf("enphase: {}: HTTP {}", sumPath, answer->Status);
    return ParseSum(answer->Body);
}

Result<void> Client::Identify(const Context& context) const {
    if (!access->Pin.empty()) return {};
    TRY(const auto info, GetInfo(context));
    return driver::CheckIdentity(access->Serial, info.Serial);
}

// After a failure the current token stays in use.
Result<void> Client::renew(const Context& context) {
    if (access->Token.empty()) return signIn(context);
    const auto now = context.Time().Now();
    const auto due = RenewalTime(access->Token);
    const bool isDue = due && now.Wall >= *due;
    // The expiry is wall time, but the spacing uses the monotonic clock, so a clock change can't
    // shorten or stretch the hour. The result is dropped because the current token may still work.
    if (isDue && !(lastTried && now.Mono - *lastTried < betweenLogins)) (void)signIn(context);
    return {};
}

Result<void> Client::signIn(const Context& context) {
    if (access->Email.empty() || access->Password.empty()) {
        return Error("enphase: the gateway needs an Enlighten login");
    }
    const auto now = context.Time().Now().Mono;
    // A granted token counts here as well as a refusal: if the gateway rejects it 20 minutes
    // later, the cloud isn't asked until the hour is over.
    if (lastAnswered && now - *lastAnswered < betweenLogins) {
        return Error("enphase: Enlighten sign-in failed; trying again later");
    }
    // Set before the request, so that a failed one counts too and renew waits an hour.
    lastTried = now;
    auto token = FetchToken(context);
    // A network failure or a 5xx leaves lastAnswered as it was, so the next Read without a token
    // may ask again at once.
    if (token || Is(token.error(), errRefused)) lastAnswered = now;
    TRY(token);
    access.Learn([&](Access& to) { to.Token = *token; });
    return {};
}

Result<std::string> Client::FetchToken(const Context& context) const {
    const auto cloud = world.NewClient({});
    const http::Form form{{"user[email]", access->Email}, {"user[password]", access->Password}};
    TRY(const auto login, post(context, *cloud, "sign-in", loginHost.Get() + "/login/login.json",
                               http::FormContentType, form.Encode()));
    const auto told = json::Parse(login.Body).value_or(json::Value());
    const auto session = told["session_id"].Text();
    // Must come before the general check, which would also match the empty session and blame the
    // password.
    if (login.Status == 200 && session.empty() && told["success"].Truth()) {
        return Error(
            "enphase: Enlighten took the password, but its two-step sign-in also wants a code; "
            "turn that off in the Enlighten account",
            errRefused);
    }
    if (login.Status != 200 || session.empty()) {
        return refusal(login.Status, Format("enphase: Enlighten sign-in refused (HTTP {}); check "
                                            "the email and password",
                                            login.Status));
    }

    const auto wanted = json::Value::Object(
        {{"session_id", session}, {"serial_num", access->Serial}, {"username", access->Email}});
    TRY(const auto granted, post(context, *cloud, "token", tokenHost.Get() + "/tokens",
                                 "application/json", json::Encode(wanted)));
    const auto token = Trim(granted.Body);
    // The token ends up in a header line, so a body with control characters is turned down, along
    // with one that isn't three dot-separated parts, such as a web page sent with status 200.
    if (granted.Status != 200 || Split(token, '.').size() != 3 || HasControl(token)) {
        return refusal(granted.Status, Format("enphase: Enlighten gave no token (HTTP {}); is the "
                                              "gateway on this account?",
                                              granted.Status));
    }
    return std::string(token);
}

bool Client::WasAddedAgain() {
    if (!access.Renew()) return false;
    // lan is never rebuilt; its trust came from pin, so the new fingerprint goes in there.
    // Clearing both times lets the new login be tried without waiting out the hour.
    pin.Replace(access->Pin);
    lastTried = lastAnswered = std::nullopt;
    return true;
}

std::string ProbePin(const Context& context, const std::string& host) {
    // One limit of 10 seconds covers connecting and fetching the fingerprint together. A failure
    // of either gives "".
    const Scope limited(context, probeTimeout);
    auto stream = net::ConnectTcp(limited, host, httpsPort);
    return stream ? tls::ProbeFingerprint(limited, *std::move(stream)).value_or("") : "";
}

}  // namespace tarnwel::enphase
