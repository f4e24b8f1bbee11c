#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "internal/driver/kit/sign_in_pause.h"
#include "internal/driver/world.h"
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
    using Keeper = driver::AccountKeeper<std::string, Access>;  // of the token

    Client(const driver::World& world, Access access, Keeper keeper = {});

    Result<Info> GetInfo(const Context& context) const;
    // Fails when another gateway is at the address. With a pin the certificate proves it.
    Result<void> Identify(const Context& context) const;
    // Renews the token a week before it expires and when it is refused. Once the cloud has answered
    // that, it is asked again after an hour at the earliest, or when a person has signed in again.
    Result<Reading> Read(const Context& context);
    Result<std::string> FetchToken(const Context& context) const;

private:
    Result<void> renew(const Context& context);
    Result<void> signIn(const Context& context);
    bool takeNewerSignIn();
    Result<http::Response> get(const Context& context, const std::string& path) const;

    const driver::World world;
    Access access;
    const Keeper keeper;
    tls::Pin pin;
    const std::unique_ptr<http::Client> lan;
    std::optional<MonoTime> lastTried;     // to sign in
    std::optional<MonoTime> lastAnswered;  // by the cloud
};

// The fingerprint of the certificate on its HTTPS port; "" when nothing answers there.
std::string ProbePin(const Context& context, const std::string& host);

}  // namespace tarnwel::enphase
