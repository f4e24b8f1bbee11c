#pragma once

#include <string>

#include "platform/http/client.h"
#include "platform/push/keys.h"

namespace tarnwel::push {

inline constexpr ErrorKind ErrRefused{"push: the service refused the credentials"};

// The Firebase app whose notifications we want.
struct App {
    std::string APIKey;  // needed only to register
    std::string Project;
    std::string ID;
};

// Addresses without a slash at the end, except Link.
struct Hosts {
    std::string CheckIn;
    std::string Installations;
    std::string Registrations;
    std::string Send;
    std::string Link;  // "host:port"
};

// The requests before a connection. Their errors contain no key and no token.
class Registrar {
public:
    // `web`, `app` and `hosts` must outlive it.
    Registrar(http::Client& web, const App& app, const Hosts& hosts)
        : web(web), app(app), hosts(hosts) {}

    // The check-in gives a device identity, the device a send endpoint, and the app an
    // installation. With these and new keys we get the token.
    Result<Credentials> Register(const Context& context) const;
    // Reports that the device is still there. ErrRefused when the service has forgotten it.
    Result<void> CheckIn(const Context& context, const Credentials& credentials) const;

private:
    Result<Credentials> checkIn(const Context& context, const Credentials& known) const;
    Result<std::string> sendToken(const Context& context, const Credentials& device) const;
    Result<std::string> installation(const Context& context) const;
    Result<std::string> appToken(const Context& context, const Credentials& credentials) const;

    http::Client& web;
    const App& app;
    const Hosts& hosts;
};

}  // namespace tarnwel::push
