#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "internal/drivers/reolink/setup/setup.h"
#include "platform/http/client.h"
#include "platform/json/value.h"

namespace tarnwel::reolink::setup {

struct DevInfo {
    std::string Model;
    std::string Name;
    std::string Serial;
    int64_t WiFi = 0;  // 1 if it has Wi-Fi
};

// Uses the JSON API on a camera's web ports, for features that its own protocol lacks. Only one
// thread may use it at a time. The token is part of the URL, so errors never wrap the HTTP client's
// error, which could reveal it. A changed certificate gives tls::ErrCertificate.
class API {
public:
    // `base` is "https://HOST/api.cgi". `client` must outlive it.
    API(http::Client& client, std::string base) : client(client), base(std::move(base)) {}

    // Drops an earlier token without a logout. Any refusal gives protocol::ErrPassword.
    Result<void> Login(const Context& context, std::string_view password);
    // Does nothing unless signed in. It is sent even if the context has ended.
    void Logout(const Context& context);

    Result<void> SetPassword(const Context& context, std::string_view oldPassword,
                             std::string_view newPassword);
    Result<void> SetWifi(const Context& context, const WiFi& wifi);
    Result<DevInfo> GetDevInfo(const Context& context);
    Result<std::string> GetActiveLink(const Context& context);  // "LAN" or "WiFi"

private:
    Result<json::Value> call(const Context& context, std::string_view command,
                             json::Value parameters = json::Value::Object());
    Result<json::Value> post(const Context& context, std::string_view command,
                             json::Value parameters);

    http::Client& client;
    const std::string base;
    std::string token;
};

// For a single run with one camera. The camera's certificate is self-signed, so it accepts the
// first one and then no other. Once an HTTPS connection wasn't refused, it sends nothing over plain
// HTTP. It follows no redirects and never repeats a request.
std::unique_ptr<http::Client> NewAPIClient();

}  // namespace tarnwel::reolink::setup
