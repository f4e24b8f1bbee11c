#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "internal/driver/home.h"
#include "internal/drivers/enphase/document.h"
#include "platform/http/client.h"

namespace tarnwel::enphase {

// Before firmware 7 a gateway speaks plain HTTP to anybody. Since then it speaks HTTPS under a
// certificate of its own, and wants a token that the maker's cloud gives to its owner.
struct Access {
    std::string Serial;
    std::string Host;
    std::string Pin;  // its certificate's fingerprint; empty: plain HTTP, and none of the rest
    std::string Email;
    std::string Password;
    std::string Token;
};

// One gateway. For one thread at a time.
class Client {
public:
    // `saved` gets every new token.
    Client(const driver::Home& home, Access access,
           std::function<void(const std::string&)> saved = {});

    Result<Info> GetInfo(const Context& context) const;
    // Fails when another gateway is at the address. Asks only after one that didn't answer; with a
    // pin never, as the certificate proves it.
    Result<void> Identify(const Context& context);
    // Renews the token a week before it expires and when it is refused. Once the cloud has answered
    // that, it is asked again after an hour at the earliest.
    Result<Reading> Read(const Context& context);
    Result<std::string> FetchToken(const Context& context) const;

private:
    Result<void> renew(const Context& context);
    Result<void> signIn(const Context& context);
    Result<http::Response> get(const Context& context, const std::string& path) const;

    const driver::Home home;
    Access access;
    const std::function<void(const std::string&)> saved;
    tls::Pin pin;
    const std::unique_ptr<http::Client> lan;
    std::optional<MonoTime> lastTried;     // to sign in
    std::optional<MonoTime> lastAnswered;  // by the cloud
    bool isIdentified = false;             // since it last failed to answer
};

// The fingerprint of the certificate on its HTTPS port; "" when nothing answers there.
std::string ProbePin(const Context& context, const std::string& host);

}  // namespace tarnwel::enphase
