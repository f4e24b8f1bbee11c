#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/result.h"
#include "internal/driver/kit/saved_access.h"
#include "internal/driver/world.h"
#include "platform/http/client.h"

namespace tarnwel::enphase {

// A gateway's description of itself.
struct Info {
    std::string Serial;
    std::string Software;  // "D7.0.88"

    int64_t Major() const;  // 0 when it has none
};

struct Meter {
    double Watts = 0;
    double LifetimeWh = 0;
    bool operator==(const Meter& other) const = default;
};

struct Reading {
    Meter Production;                  // never below 0 W
    std::optional<Meter> Consumption;  // only with consumption clamps

    bool Producing() const { return Production.Watts > 10; }
};

Result<Info> ParseInfo(std::string_view xml);
Result<Reading> ParseProduction(std::string_view json);  // of all meters, since firmware 4
Result<Reading> ParseSum(std::string_view json);         // of the panels alone

// When to renew a JSON Web Token: in the last quarter of its life, but at most a week before it
// expires. Owners' tokens last a year, installers' tokens 12 hours.
std::optional<WallTime> RenewalTime(std::string_view token);

// Before firmware 7 a gateway serves everybody over plain HTTP. Since then it uses HTTPS with a
// certificate of its own, and wants a token that its owner gets from the maker's cloud.
struct Access {
    std::string Serial;
    std::string Host;
    std::string Pin;  // its certificate's fingerprint; empty: plain HTTP, and no sign-in
    std::string Email;
    std::string Password;
    std::string Token;

    bool operator==(const Access&) const = default;
};

// One gateway. For one thread at a time.
class Client {
public:
    Client(const driver::World& world, driver::SavedAccess<Access> access);

    Result<Info> GetInfo(const Context& context) const;
    // Fails when another gateway is at the address. With a pin, the certificate proves the
    // identity.
    Result<void> Identify(const Context& context) const;
    // Renews the token ahead of its end, and when the gateway refuses it. After an answer, the
    // cloud is asked again an hour later at the earliest.
    Result<Reading> Read(const Context& context);
    // Ask this after a failure. If it returns true, the new record is in use.
    bool WasAddedAgain();
    Result<std::string> FetchToken(const Context& context) const;
    const std::string& Token() const { return access->Token; }

private:
    Result<void> renew(const Context& context);
    Result<void> signIn(const Context& context);
    Result<http::Response> get(const Context& context, const std::string& path) const;

    const driver::World world;
    driver::SavedAccess<Access> access;
    tls::Pin pin;
    const std::unique_ptr<http::Client> lan;
    std::optional<MonoTime> lastTried;     // the last sign-in
    std::optional<MonoTime> lastAnswered;  // the cloud's last answer
};

// The fingerprint of the certificate on its HTTPS port; "" when nothing answers there.
std::string ProbePin(const Context& context, const std::string& host);

}  // namespace tarnwel::enphase
