/*
 * Keeps a signed-in HTTPS session with a console and turns its bootstrap document into the few
 * members that the driver needs. Client::Bootstrap asks for the document, signing in first when
 * there is no cookie, and a 401 leads to one more sign-in and request. If that fails too, the
 * whole attempt is repeated once, provided that a newer access has been saved. These steps share
 * the cookie, the CSRF token, the pin and the sign-in pause without a lock, so calls must not
 * overlap.
 */
#include "internal/drivers/unifiprotect/client.h"

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/host.h"
#include "platform/json/record.h"
#include "platform/json/value.h"
#include "platform/net/host_port.h"

namespace tarnwel::unifiprotect {

static void Describe(json::Fields& fields, FeatureFlags& flags) {
    fields("isDoorbell", flags.IsDoorbell);
}

static void Describe(json::Fields& fields, Camera& camera) {
    fields("id", camera.ID);
    fields("name", camera.Name);
    fields("mac", camera.Mac);
    fields("type", camera.Type);
    fields("marketName", camera.MarketName);
    fields("firmwareVersion", camera.Firmware);
    fields("isAdopted", camera.IsAdopted);
    fields("isAdoptedByOther", camera.IsAdoptedByOther);
    fields("isConnected", camera.IsConnected);
    fields("isMotionDetected", camera.IsMotionDetected);
    fields("lastMotion", camera.LastMotion);
    fields("lastRing", camera.LastRing);
    fields("featureFlags", camera.FeatureFlags);
}

static void Describe(json::Fields& fields, NVR& nvr) { fields("name", nvr.Name); }

static void Describe(json::Fields& fields, Bootstrap& bootstrap) {
    fields("nvr", bootstrap.NVR);
    fields("cameras", bootstrap.Cameras);
}

namespace {

constexpr auto requestTimeout = std::chrono::seconds(20);
// The pauses double: refusals at 0, 15, 45 and 105 s are followed by pauses of 15, 30, 60 and 120
// s, up to 30 minutes.
constexpr Backoff::Rule refusedSignIn{.First = std::chrono::seconds(15),
                                      .Max = std::chrono::minutes(30)};
constexpr size_t maxLoginSize = 64 << 10;
constexpr size_t maxDocumentSize = 8 << 20;
constexpr json::Rules documentRules{.MaxValues = 100'000};  // values that are kept

// An address that was saved by hand may have a scheme and a closing slash.
std::string baseURL(std::string_view address) {
    constexpr std::string_view scheme = "https://";
    address = Trim(address);
    if (address.starts_with(scheme)) address.remove_prefix(scheme.size());
    if (address.ends_with('/')) address.remove_suffix(1);
    if (address.find('/') == address.npos && !address.starts_with('[') &&
        !net::SplitHostPort(address)) {
        return Format("{}{}", scheme, driver::URLHost(address));
    }
    return Format("{}{}", scheme, address);
}

// Returns NAME=VALUE, or "". A console sets the cookie more than once. The last one counts.
std::string sessionCookie(const http::Response& answer) {
    for (const std::string name : {"TOKEN=", "UOS_TOKEN="}) {
        // Starting with the bare name makes a missing cookie look like an emptied one, and both
        // move on to the next name. TOKEN=old and then TOKEN=t give TOKEN=t; a final TOKEN=
        // cancels both.
        auto last = name;
        for (const auto& cookie : answer.Headers.All("Set-Cookie")) {
            const auto pair = Trim(std::string_view(cookie).substr(0, cookie.find(';')));
            if (pair.starts_with(name)) last = pair;
        }
        if (last != name && last != name + R"("")") return last;
    }
    return "";
}

}  // namespace

bool Camera::Doorbell() const {
    return FeatureFlags.IsDoorbell || LowerCase(Type).find("doorbell") != std::string::npos;
}

Result<Bootstrap> ParseBootstrap(std::string_view text) {
    // The shape has one default camera so that it names the camera members too; an empty list
    // would name none. ParseSparse uses it to keep only these members.
    const auto shape = json::Write(Bootstrap{.Cameras = {Camera()}});
    TRY(const auto needed, json::ParseSparse(text, shape, documentRules));
    Bootstrap bootstrap;
    TRY(json::Read(needed, bootstrap));
    return bootstrap;
}

// The order of the members matters: web takes its trust from pin, and pin its fingerprint from
// access.
Client::Client(const driver::World& world, driver::SavedAccess<Access> known)
    : access(std::move(known)),
      refusals(refusedSignIn),
      pin(access->Pin, ErrCertificate),
      web(world.NewClient({.Limit = requestTimeout, .Trust = pin.Trust(), .Redirects = 0})) {}

Result<Bootstrap> Client::Bootstrap(const Context& context) {
    auto document = readBootstrap(context);
    if (!document && takeNewerAccess()) document = readBootstrap(context);
    if (!document) return document.error();
    return ParseBootstrap(*document);
}

Result<std::string> Client::readBootstrap(const Context& context) {
    const std::string path = "/proxy/protect/api/bootstrap";
    if (cookie.empty()) TRY(login(context));
    auto document = get(context, path);
    // Only an expired session is worth another sign-in. The second answer is returned whatever it
    // is, so a console that keeps saying 401 causes no loop.
    if (document || !Is(document.error(), ErrExpired)) return document;
    TRY(login(context));
    return get(context, path);
}

// Everything tied to the old access goes with it: the pin, the session and the pause. Without the
// last, a corrected password would have to wait out the pause of the wrong one.
bool Client::takeNewerAccess() {
    if (!access.Renew()) return false;
    pin.Replace(access->Pin);
    cookie.clear();
    refusals.End();
    return true;
}

std::string Client::LearnPin() {
    pin.Learn();
    return pin.Fingerprint();
}

Result<void> Client::login(const Context& context) {
    // A failed sign-in must leave no old cookie, or readBootstrap would skip the next login.
    cookie.clear();
    TRY(refusals.MayTry(context.Time().Now().Mono));
    auto signedIn = signIn(context);
    if (signedIn) {
        refusals.End();
    } else if (Is(signedIn.error(), ErrRefused) || Is(signedIn.error(), ErrTooMany)) {
        // A timeout or a server error starts no pause, since it says nothing about the password.
        refusals.Refused(signedIn.error(), context.Time().Now().Mono);
    }
    return signedIn;
}

Result<void> Client::signIn(const Context& context) {
    const auto body = json::Value::Object(
        {{"username", access->Username}, {"password", access->Password}, {"rememberMe", true}});
    TRY(const auto answer, web->Do(context, {.Method = "POST",
                                             .Url = baseURL(access->Address) + "/api/auth/login",
                                             .Headers = {{"Content-Type", "application/json"}},
                                             .Body = json::Encode(body),
                                             .MaxBodySize = maxLoginSize}));
    if (answer.Status == 401 || answer.Status == 403) return ErrRefused;
    if (answer.Status == 429) return ErrTooMany;
    if (answer.Status / 100 != 2) return Error("sign-in answered " + OneLine(answer.StatusText()));

    cookie = sessionCookie(answer);
    if (cookie.empty()) {
        return Error("the console signed in but sent no session; is it a UniFi OS console?");
    }
    csrf = answer.Headers.Get("X-CSRF-Token");
    return {};
}

Result<std::string> Client::get(const Context& context, const std::string& path) {
    http::ClientRequest question{.Url = baseURL(access->Address) + path,
                                 .Headers = {{"Cookie", cookie}},
                                 .MaxBodySize = maxDocumentSize};
    if (!csrf.empty()) question.Headers.Set("X-CSRF-Token", csrf);
    TRY(auto answer, web->Do(context, question));
    if (answer.Status == 401) return ErrExpired;
    if (answer.Status / 100 != 2) {
        return Errorf("{} answered {}", path, OneLine(answer.StatusText()));
    }
    if (auto updated = answer.Headers.Get("X-Updated-Csrf-Token"); !updated.empty()) {
        csrf = std::move(updated);
    }
    return std::move(answer.Body);
}

}  // namespace tarnwel::unifiprotect
