#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "internal/drivers/reolink/setup/wifi.h"
#include "platform/http/client.h"
#include "platform/json/value.h"

namespace tarnwel::reolink::setup {

struct DevInfo {
    std::string Model;
    std::string Name;
    std::string Serial;
    int64_t WiFi = 0;  // 1 with a radio
};

struct Link {
    std::string ActiveLink;  // "LAN", "WiFi"
    std::string MAC;
};

// A conversation with the JSON API on a camera's web ports, for what its own protocol doesn't
// offer. For one thread at a time. The token travels in the address, so no error has the client's
// as its cause; one about a changed certificate is of the kind tls::ErrCertificate.
class API {
public:
    // `base` is "https://HOST/api.cgi". `client` must outlive it.
    API(http::Client& client, std::string base) : client(client), base(std::move(base)) {}

    // Forgets an earlier token, without a logout. Any refusal is protocol::ErrPassword.
    Result<void> Login(const Context& context, std::string_view user, std::string_view password);
    // Does nothing unless signed in. It is sent even when the context has ended.
    void Logout(const Context& context);

    Result<void> SetPassword(const Context& context, std::string_view user,
                             std::string_view oldPassword, std::string_view newPassword);
    Result<void> SetWifi(const Context& context, const WiFi& wifi);
    Result<DevInfo> GetDevInfo(const Context& context);
    Result<Link> GetLocalLink(const Context& context);

private:
    template <class Record>
    Result<Record> get(const Context& context, std::string_view command, std::string_view member);
    Result<json::Value> call(const Context& context, std::string_view command,
                             json::Value parameters = json::Value::Object());
    Result<json::Value> post(const Context& context, std::string_view command,
                             json::Value parameters);

    http::Client& client;
    const std::string base;
    std::string token;
};

// For one run with one camera, whose certificate nobody vouches for: it takes the first that it
// sees, and from then on no other. Once the camera hasn't refused a connection for HTTPS, nothing
// leaves in the clear. It follows no redirect and never sends a request twice.
std::unique_ptr<http::Client> NewAPIClient();

}  // namespace tarnwel::reolink::setup
