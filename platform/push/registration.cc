#include "platform/push/registration.h"

#include "base/base64.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/wait.h"
#include "platform/crypto/p256.h"
#include "platform/http/form.h"
#include "platform/protobuf/protobuf.h"
#include "platform/push/link.h"

namespace tarnwel::push {
namespace {

using protobuf::Writer;

// The public key that means "any sender". The service refuses it in a registration.
constexpr auto defaultVAPIDKey =
    "BDOU99-h67HcA6JeFXHbSNMu7e2yNNu3RzoMj8TM4W88jITfq7ZmPvIM1Iv-4_l2LxQcYwhqby2xGpWwzjfAnG4";

constexpr size_t maxAnswerSize = 64 << 10;
constexpr size_t authSecretSize = 16;
// Often not all servers know a device yet that has just checked in.
constexpr int maxRetries = 5;
constexpr auto retryPause = std::chrono::seconds(1);

namespace checkinRequest {
enum : uint8_t { ID = 2, Checkin = 4, SecurityToken = 13, Version = 14, Fragment = 20, User = 22 };
}
namespace checkinResponse {
enum : uint8_t { AndroidID = 7, SecurityToken = 8 };
}

std::string checkinBody(const Credentials& known) {
    constexpr int type = 12, build = 13, platform = 1, version = 2, channel = 3;
    constexpr int browser = 3, onLinux = 3, stable = 1, protocolVersion = 3;
    const auto ourBuild =
        Writer().Varint(platform, onLinux).Text(version, BrowserVersion).Varint(channel, stable);

    Writer request;
    if (known.AndroidID != 0) request.Varint(checkinRequest::ID, known.AndroidID);
    request.Inner(checkinRequest::Checkin, Writer().Varint(type, browser).Inner(build, ourBuild));
    if (known.AndroidID != 0) request.Fixed64(checkinRequest::SecurityToken, known.SecurityToken);
    request.Varint(checkinRequest::Version, protocolVersion)
        .Varint(checkinRequest::Fragment, 0)
        .Varint(checkinRequest::User, 0);
    return std::string(AsText(request.Encoded()));
}

// Seventeen random octets that begin with the bits 0111.
std::string newInstallationID() {
    auto octets = crypto::SystemRandom().Octets(17);
    octets[0] = static_cast<uint8_t>(0x70 | (octets[0] & 0x0F));
    return EncodeBase64(octets);
}

Result<http::Response> post(const Context& context, http::Client& web, std::string url,
                            http::HeaderList headers, std::string body) {
    return web.Do(context, {.Method = "POST",
                            .Url = std::move(url),
                            .Headers = std::move(headers),
                            .Body = std::move(body),
                            .MaxBodySize = maxAnswerSize});
}

Error failed(std::string_view step, const http::Response& answer) {
    return Errorf("push: {} answered {}", step, OneLine(answer.StatusText()));
}

Result<json::Value> document(std::string_view step, const http::Response& answer) {
    if (answer.Status / 100 != 2) return failed(step, answer);
    return json::Parse(answer.Body);
}

}  // namespace

Result<Credentials> Registrar::Register(const Context& context) const {
    TRY(auto credentials, checkIn(context, {}));
    credentials.AppID = app.ID;
    TRY(const auto token, sendToken(context, credentials));
    credentials.Endpoint = hosts.Send + "/fcm/send/" + token;

    const auto key = crypto::P256Key::Generate();
    credentials.PrivateKey = Copy(key.Private());
    credentials.PublicKey = Copy(key.Public());
    credentials.AuthSecret = crypto::SystemRandom().Octets(authSecretSize);
    TRY(credentials.Token, appToken(context, credentials));
    return credentials;
}

Result<void> Registrar::CheckIn(const Context& context, const Credentials& credentials) const {
    TRY(const auto device, checkIn(context, credentials));
    if (device.AndroidID != credentials.AndroidID) return ErrRefused;
    return {};
}

Result<Credentials> Registrar::checkIn(const Context& context, const Credentials& known) const {
    TRY(const auto answer, post(context, web, hosts.CheckIn + "/checkin",
                                {{"Content-Type", "application/x-protobuf"}}, checkinBody(known)));
    if (answer.Status == 401 && known.AndroidID != 0) return ErrRefused;
    if (answer.Status != 200) return failed("check-in", answer);

    TRY(const auto message, protobuf::Message::Parse(AsBytes(answer.Body)));
    const Credentials device{.AndroidID = message.Fixed64(checkinResponse::AndroidID),
                             .SecurityToken = message.Fixed64(checkinResponse::SecurityToken)};
    if (device.AndroidID == 0) return Error("push: check-in gave no device id");
    return device;
}

Result<std::string> Registrar::sendToken(const Context& context, const Credentials& device) const {
    const http::HeaderList headers{
        {"Content-Type", std::string(http::FormContentType)},
        {"Authorization", Format("AidLogin {}:{}", device.AndroidID, device.SecurityToken)}};
    const http::Form form{{"app", "org.chromium.linux"},
                          {"X-subtype", app.ID},
                          {"device", Format("{}", device.AndroidID)},
                          {"sender", defaultVAPIDKey}};
    for (int retries = 0;; retries++) {
        TRY(const auto answer,
            post(context, web, hosts.CheckIn + "/c2dm/register3", headers, form.Encode()));
        if (answer.Status != 200) return failed("device registration", answer);

        constexpr std::string_view granted = "token=", denied = "Error=";
        const auto text = Trim(answer.Body);
        if (text.starts_with(granted)) return std::string(text.substr(granted.size()));
        if (!text.starts_with(denied)) return Error("push: device registration gave no token");
        if (retries == maxRetries) {
            return Error("Google push registration: " + OneLine(text.substr(denied.size())));
        }
        TRY(Sleep(context, retryPause));
    }
}

Result<std::string> Registrar::installation(const Context& context) const {
    const auto body = json::Value::Object({{"appId", app.ID},
                                           {"authVersion", "FIS_v2"},
                                           {"fid", newInstallationID()},
                                           {"sdkVersion", "w:0.6.17"}});
    const auto url = Format("{}/v1/projects/{}/installations", hosts.Installations,
                            http::EscapePath(app.Project));
    TRY(const auto answer,
        post(context, web, url,
             {{"Content-Type", "application/json"}, {"x-goog-api-key", app.APIKey}},
             json::Encode(body)));
    TRY(const auto installed, document("installation", answer));
    const auto& token = installed["authToken"]["token"].Text();
    if (token.empty()) return Error("push: installation gave no token");
    return token;
}

Result<std::string> Registrar::appToken(const Context& context,
                                        const Credentials& credentials) const {
    TRY(const auto installed, installation(context));
    const auto receiver = json::Value::Object({{"endpoint", credentials.Endpoint},
                                               {"p256dh", EncodeBase64Url(credentials.PublicKey)},
                                               {"auth", EncodeBase64Url(credentials.AuthSecret)}});
    const auto url = Format("{}/v1/projects/{}/registrations", hosts.Registrations,
                            http::EscapePath(app.Project));
    TRY(const auto answer, post(context, web, url,
                                {{"Content-Type", "application/json"},
                                 {"x-goog-api-key", app.APIKey},
                                 {"x-goog-firebase-installations-auth", installed}},
                                json::Encode(json::Value::Object({{"web", receiver}}))));
    TRY(const auto registered, document("registration", answer));
    const auto& token = registered["token"].Text();
    if (token.empty()) return Error("push: registration gave no token");
    return token;
}

}  // namespace tarnwel::push
