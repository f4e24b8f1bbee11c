#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "internal/driver/kit/saved_access.h"
#include "internal/driver/kit/sign_in_pause.h"
#include "internal/driver/world.h"
#include "platform/http/client.h"

namespace tarnwel::unifiprotect {

inline constexpr ErrorKind ErrRefused{"the console refused the username or password"};
inline constexpr ErrorKind ErrTooMany{"the console has had too many sign-ins; wait some minutes"};
inline constexpr ErrorKind ErrCertificate{"the console's certificate changed since it was added"};
inline constexpr ErrorKind ErrExpired{"session expired"};

struct FeatureFlags {
    bool IsDoorbell = false;
};

struct Camera {
    std::string ID;
    std::string Name;
    std::string Mac;
    std::string Type;
    std::string MarketName;
    std::string Firmware;
    bool IsAdopted = true;  // false for a camera that the console has only seen
    bool IsAdoptedByOther = false;
    bool IsConnected = false;
    bool IsMotionDetected = false;
    int64_t LastMotion = 0;  // only the order of the values matters
    int64_t LastRing = 0;
    unifiprotect::FeatureFlags FeatureFlags;

    bool Doorbell() const;
    bool BelongsToConsole() const { return IsAdopted && !IsAdoptedByOther; }
};

struct NVR {
    std::string Name;
};

// The part of a console's description that we need.
struct Bootstrap {
    unifiprotect::NVR NVR;
    std::vector<Camera> Cameras;
};

Result<Bootstrap> ParseBootstrap(std::string_view text);

struct Access {
    std::string Address;  // a host, with or without a port
    std::string Username;
    std::string Password;
    std::string Pin;    // the fingerprint of its certificate; empty: any
    std::string Added;  // another text each time that somebody adds the console

    bool operator==(const Access&) const = default;
};

// A session with a console. For one thread at a time.
class Client {
public:
    Client(const driver::World& world, driver::SavedAccess<Access> access);

    // Signs in if there is no session, and once more if the session has expired.
    Result<unifiprotect::Bootstrap> Bootstrap(const Context& context);
    // Returns the pin of the Access. If that is empty, the certificate last seen becomes the pin.
    std::string LearnPin();

private:
    Result<std::string> readBootstrap(const Context& context);
    bool takeNewerAccess();
    Result<void> login(const Context& context);
    Result<void> signIn(const Context& context);
    Result<std::string> get(const Context& context, const std::string& path);

    driver::SavedAccess<Access> access;
    driver::SignInPause refusals;
    tls::Pin pin;
    const std::unique_ptr<http::Client> web;

    std::string cookie;  // NAME=VALUE; empty while signed out
    std::string csrf;
};

}  // namespace tarnwel::unifiprotect
