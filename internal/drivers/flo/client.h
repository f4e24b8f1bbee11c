#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/turns.h"
#include "internal/driver/kit/saved_access.h"
#include "internal/driver/kit/sign_in_pause.h"
#include "platform/http/client.h"
#include "platform/json/record.h"

namespace tarnwel::flo {

enum class Kind : uint8_t { Unknown, Shutoff, Detector };

Kind KindFor(std::string_view deviceType);
std::string_view KindText(Kind kind);  // "shutoff", "detector", or nothing

// The cloud's data on one device.
struct Info {
    std::string ID;
    std::string MAC;
    std::string Nickname;
    std::string DeviceType;
    std::string DeviceModel;
    std::string Serial;
    std::string Firmware;
    bool Connected = false;
    std::string Location;

    std::string ValveTarget;
    std::string ValveLastKnown;
    std::optional<double> TempF;
    std::optional<double> Humidity;
    std::optional<int64_t> CriticalCount;  // pending notifications
    std::optional<double> BatteryLevel;
    double BatteryOKMin = 0;
    std::optional<bool> Water;

    std::optional<double> Celsius() const;
    bool Open() const { return ValveLastKnown == "open"; }
    bool TargetOpen() const { return ValveTarget.empty() ? Open() : ValveTarget == "open"; }
    std::optional<bool> Alert() const;
    bool LowBattery() const;
};

struct Session {
    std::string Token;
    WallTime Expires;  // a minute before the cloud's own expiry
    std::string Refresh;
    std::string UserID;
    bool SSO = false;  // from the newer sign-in service, which can refresh its sessions

    bool operator==(const Session&) const = default;
};

void Describe(json::Fields& fields, Session& session);

struct Login {
    std::string Email;
    std::string Password;
    flo::Session Session;  // the last one

    bool operator==(const Login&) const = default;
};

// A home of the account.
struct Location {
    std::string ID;
    std::vector<std::string> Devices;  // their ids
};

// Whether the cloud refused the login, and isn't just out of order.
bool BadLogin(const Error& error);
bool Answered(const Error& error);  // with any refusal

// One account at the cloud. It signs in and renews its session by itself. After a refusal it
// pauses, so that the cloud doesn't lock the account.
//
// Any thread may call it.
class Client {
public:
    Client(const driver::World& world, driver::SavedAccess<Login> login);

    // A valid session. `refused` is the token of one that the cloud no longer accepts.
    Result<flo::Session> Session(const Context& context, const std::string& refused = "");

    Result<std::vector<Location>> Locations(const Context& context);
    // Fails if the document has no id, such as an empty one.
    Result<Info> Device(const Context& context, const std::string& id);
    Result<void> SetValve(const Context& context, const std::string& id, bool open);
    // Asks the devices for fresh readings. One request in 50 s serves all; other calls do nothing.
    Result<void> Ping(const Context& context);

private:
    struct request;

    Result<json::Value> send(const Context& context, const request& asked,
                             const flo::Session& session = {}) const;
    Result<json::Value> call(const Context& context, const request& asked);

    // These need the turn.
    Result<flo::Session> renew(const Context& context);
    Result<flo::Session> signIn(const Context& context);
    Result<flo::Session> legacyLogin(const Context& context) const;
    Result<flo::Session> ssoLogin(const Context& context) const;
    Result<flo::Session> ssoToken(const Context& context, std::string_view operation,
                                  json::Value grant) const;

    const std::unique_ptr<http::Client> web;

    Turns turns;  // guards the members below; one renewal serves all callers
    driver::SavedAccess<Login> login;
    driver::SignInPause refusals;
    std::optional<MonoTime> pinged;
};

}  // namespace tarnwel::flo
