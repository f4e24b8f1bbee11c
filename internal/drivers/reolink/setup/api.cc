/*
 * Sends single commands to a camera's JSON API over HTTP and turns the answers into values or
 * errors. Each command goes through post, which wraps it in a list of one, reads a limited amount
 * of the answer and hands it to valueOf; contentOf then picks out the typed part. Login must come
 * first, as it stores the token that call demands and post puts into the URL. The client made by
 * NewAPIClient adds the rules for certificates and for plain HTTP.
 */
#include "internal/drivers/reolink/setup/api.h"

#include <array>
#include <atomic>
#include <vector>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/conn.h"
#include "platform/json/record.h"
#include "platform/system/error.h"

namespace tarnwel::reolink::setup {

// Stands outside the unnamed namespace because DevInfo does: argument-dependent lookup searches
// the namespace of the type and wouldn't look into the unnamed one.
static void Describe(json::Fields& fields, DevInfo& info) {
    fields("model", info.Model);
    fields("name", info.Name);
    fields("serial", info.Serial);
    fields("wifi", info.WiFi);
}

namespace {

using json::Value;

constexpr Duration requestTimeout = std::chrono::seconds(15);
constexpr Duration logoutGrace = std::chrono::seconds(1);  // if the caller's context has ended
constexpr size_t maxAnswerSize = 1 << 20;
constexpr json::Rules anyCase{.AnyCase = true};
constexpr ErrorKind errRefused{"camera refused the request"};

struct refusal {
    int64_t rspCode = 0;
};
void Describe(json::Fields& fields, refusal& error) { fields("rspCode", error.rspCode); }

struct reply {
    int64_t code = 0;
    Value value;
    refusal error;
};
void Describe(json::Fields& fields, reply& answer) {
    fields("code", answer.code);
    fields("value", answer.value);
    fields("error", answer.error);
}

struct loginToken {
    std::string name;
};
void Describe(json::Fields& fields, loginToken& token) { fields("name", token.name); }

struct localLink {
    std::string active;
};
void Describe(json::Fields& fields, localLink& link) { fields("activeLink", link.active); }

// A reply's value is an object with one of these members.
struct content {
    // Members that an answer lacks keep their defaults, so one type serves several commands. A
    // caller that needs a value must check it, as Login does with the token.
    loginToken token;
    DevInfo info;
    localLink link;
};
void Describe(json::Fields& fields, content& value) {
    fields("Token", value.token);
    fields("DevInfo", value.info);
    fields("LocalLink", value.link);
}

Value under(std::string name, std::vector<json::Member> members) {
    return Value::Object({{std::move(name), Value::Object(std::move(members))}});
}

std::string failureOf(std::string_view command, std::string_view what) {
    return Format("reolink: {}: {}", command, what);
}

// Takes the whole Result, so that a failed command passes through with its own error. A member of
// the wrong type, such as a string for `wifi`, gives "unexpected camera answer".
Result<content> contentOf(std::string_view command, const Result<Value>& answer) {
    if (!answer) return answer.error();
    content read;
    if (json::Read(*answer, read, anyCase)) return read;
    return Error(failureOf(command, "unexpected camera answer"));
}

Result<std::string> readBody(const Context& context, Stream& body) {
    std::string text;
    std::array<uint8_t, 4096> piece{};
    while (text.size() < maxAnswerSize) {
        const auto count = body.Read(context, piece);
        if (!count && Is(count.error(), ErrEnd)) break;
        if (!count) return count.error();
        // Cuts the last piece to fit. With 1,048,000 bytes collected and 4,096 more read, only 576
        // are added, which makes exactly 1 << 20. The rest is dropped without an error, and the
        // cut text is left to the JSON decoder.
        text += AsText(std::span(piece).first(*count)).substr(0, maxAnswerSize - text.size());
    }
    return text;
}

Result<Value> valueOf(std::string_view command, std::string_view body) {
    auto replies = json::Decode<std::vector<reply>>(body, anyCase);
    if (!replies || replies->empty()) return Error(failureOf(command, "not the camera's answer"));
    // One command was sent, so only the first reply counts. A code other than 0 is a refusal; its
    // text shows rspCode, or 0 if the reply has none.
    auto& first = replies->front();
    if (first.code == 0) return std::move(first.value);
    return Error(failureOf(command, Format("{} ({})", errRefused.Text, first.error.rspCode)),
                 errRefused);
}

class cameraClient final : public http::Client {
public:
    Result<http::Response> Do(const Context& context, const http::ClientRequest& request) override {
        return ask(request, [&] { return web->Do(context, request); });
    }
    Result<http::StreamedResponse> Open(const Context& context,
                                        const http::ClientRequest& request) override {
        return ask(request, [&] { return web->Open(context, request); });
    }

private:
    // Works for Do and Open alike, since an Error converts to either result type. A plain request
    // is turned down before `request` runs, so nothing of it leaves the computer.
    template <class Request>
    std::invoke_result_t<Request> ask(const http::ClientRequest& asked, const Request& request) {
        const bool secure = asked.Url.starts_with("https://");
        if (!secure && hasHTTPS) return Error("the camera has HTTPS");
        // Failures other than a system::Failure, such as a rejected certificate, count as proof of
        // HTTPS too. Otherwise such a failure would still leave the way to plain HTTP open.
        auto answer = request();
        // A camera without HTTPS refuses the connection.
        if (secure && (answer || !As<system::Failure>(answer.error()))) hasHTTPS = true;
        return answer;
    }
    Result<void> check(const std::vector<Bytes>& chain) {
        auto verdict = certificate.Trust().Check(chain);
        // Must follow the check, so that the verdict on this chain rests on what was learned
        // before it.
        certificate.Learn();
        return verdict;
    }

    std::atomic<bool> hasHTTPS = false;
    tls::Pin certificate{""};
    // The callback captures `this`, so the object must not move. It uses `certificate`, which is
    // declared earlier and therefore outlives the client.
    const std::unique_ptr<http::Client> web =
        http::NewClient({.Limit = requestTimeout,
                         .Trust = {.Check = [this](const auto& chain) { return check(chain); }},
                         .Redirects = 0,
                         .KeepIdle = {}});
};

}  // namespace

Result<void> API::Login(const Context& context, std::string_view password) {
    // Makes post send "null" as the token, and leaves the API signed out if the login fails.
    token.clear();
    // Uses post because call fails without a token.
    const auto value = post(
        context, "Login",
        under("User", {{"Version", "0"}, {"password", password}, {"userName", protocol::Admin}}));
    if (!value) return Is(value.error(), errRefused) ? protocol::ErrPassword : value.error();
    const auto given = contentOf("Login", value);
    if (!given || given->token.name.empty()) {
        return Error("reolink: the camera's login had no token");
    }
    token = given->token.name;
    return {};
}

void API::Logout(const Context& context) {
    // Detached, so that a caller whose context has ended still signs out. The hook then cuts the
    // time to 1 s; until that happens, the limit in post applies.
    Scope leaving(context.Detached());
    const EndHook hurry(context, [&] { leaving.SetLimit(logoutGrace); });
    (void)call(leaving, "Logout");  // if it fails, the token expires by itself
    token.clear();
}

Result<void> API::SetPassword(const Context& context, std::string_view oldPassword,
                              std::string_view newPassword) {
    TRY(call(context, "ModifyUser",
             under("User", {{"newPassword", newPassword},
                            {"oldPassword", oldPassword},
                            {"userName", protocol::Admin}})));
    return {};
}

Result<void> API::SetWifi(const Context& context, const WiFi& wifi) {
    TRY(call(context, "SetWifi",
             under("Wifi", {{"password", wifi.Password}, {"ssid", wifi.SSID}})));
    return {};
}

Result<DevInfo> API::GetDevInfo(const Context& context) {
    TRY(const auto read, contentOf("GetDevInfo", call(context, "GetDevInfo")));
    return read.info;
}

Result<std::string> API::GetActiveLink(const Context& context) {
    TRY(const auto read, contentOf("GetLocalLink", call(context, "GetLocalLink")));
    return read.link.active;
}

// Keeps every command but Login from going out without a token.
Result<Value> API::call(const Context& context, std::string_view command, Value parameters) {
    if (token.empty()) return Error("reolink: not signed in");
    return post(context, command, std::move(parameters));
}

Result<Value> API::post(const Context& context, std::string_view command, Value parameters) {
    const auto request =
        Value::Object({{"action", 0}, {"cmd", command}, {"param", std::move(parameters)}});
    // Covers both the request and the reading of the body, so a camera that answers slowly can't
    // stretch the time.
    const Scope limited(context, requestTimeout);
    // Open rather than Do, because readBody can then stop at maxAnswerSize. The token is encoded,
    // as a "&" in it would otherwise start another URL parameter: "a&b" becomes "a%26b".
    const auto response =
        client.Open(limited, {.Method = "POST",
                              .Url = Format("{}?cmd={}&token={}", base, command,
                                            token.empty() ? "null" : PercentEncode(token)),
                              .Headers = {{"Content-Type", "application/json"}},
                              .Body = json::Encode(Value::List({request}))});
    // The causes' texts may contain the token.
    if (!response) {
        // The text is our own, while the cause is kept so that callers can still recognize
        // tls::ErrCertificate.
        return Error(failureOf(command, "couldn't reach the camera"), response.error());
    }
    const auto body = readBody(limited, *response->Body);
    if (!body) return Error(failureOf(command, "couldn't read the camera's answer"), body.error());
    // Integer division keeps the first digit: 204 gives 2 and passes, 302 gives 3 and fails.
    if (const int status = response->Head.Status; status / 100 != 2) {
        return Error(failureOf(command, Format("HTTP {}", status)));
    }
    return valueOf(command, *body);
}

std::unique_ptr<http::Client> NewAPIClient() { return std::make_unique<cameraClient>(); }

}  // namespace tarnwel::reolink::setup
