#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "internal/drivers/simplisafe/client.h"

// The cloud's records of a user's alarm systems, its requests and its events.
namespace tarnwel::simplisafe {

// The types that we support; the cloud has more.
enum class SensorType : int32_t {  // NOLINT(performance-enum-size): any number may come
    Motion = 4,
    Entry = 5,
    GlassBreak = 6,
    CO = 7,
    Smoke = 8,
    Water = 9,
    Temperature = 10,
    SmokeAndCO = 14,
    Lock = 16,
    NewerMotion = 20,
};

struct SensorStatus {
    std::optional<bool> Triggered;  // open, wet, sounding
    std::optional<bool> SmokeTriggered;
    std::optional<bool> COTriggered;
    bool Malfunction = false;
    std::optional<double> Fahrenheit;
    std::optional<int> LockState;
    int LockJamState = 0;
    bool LockLowBattery = false;
};

struct SensorFlags {
    bool LowBattery = false;
    bool Offline = false;
};

struct SensorInfo {
    std::string Serial;
    std::optional<SensorType> Type;
    std::string Name;
    SensorStatus Status;
    SensorFlags Flags;
};

struct CameraAdmin {
    std::string Provider;  // of its WebRTC, if any
};

struct CameraSettings {
    std::string Name;
    CameraAdmin Admin;
    // The privacy shutter's position in each state of the alarm.
    std::string ShutterOff;
    std::string ShutterHome;
    std::string ShutterAway;
};

struct CameraFeatures {
    bool PrivacyShutter = false;
    bool Doorbell = false;
    bool Battery = false;
};

// Models whose features may be missing in the cloud's answers.
inline constexpr std::string_view OutdoorCamera = "SSOBCM4";  // on a battery
inline constexpr std::string_view VideoDoorbell = "SS002";

struct CameraInfo {
    std::string UUID;
    std::string Model;
    std::string Status;
    CameraSettings Settings;
    CameraFeatures Features;
};

// A base station.
struct Base {
    std::string Serial;
    std::string AlarmState;  // "OFF", "HOME", "AWAY_COUNT", …
    bool IsAlarming = false;
    int Version = 0;  // its generation
    bool IsOffline = false;
    std::optional<std::vector<CameraInfo>> Cameras;  // missing if the answer lacks the list
};

struct Location {
    std::string Account;
    Base System;
};

// One alarm system.
struct Subscription {
    int64_t SID = 0;  // its id in all requests
    std::optional<int> Status;
    int64_t Activated = 0;
    simplisafe::Location Location;
};

// The LiveKit room of a camera's WebRTC stream.
struct Room {
    std::string URL;
    std::string Token;
};

namespace api {

// Returns the active subscriptions.
Result<std::vector<Subscription>> Subscriptions(const Context& context, Client& client);
Result<Base> State(const Context& context, Client& client, int64_t sid);
Result<std::vector<SensorInfo>> Sensors(const Context& context, Client& client, int64_t sid);

// `state` is "off", "home" or "away".
Result<void> SetState(const Context& context, Client& client, int64_t sid, std::string_view state);
Result<void> SetLock(const Context& context, Client& client, int64_t sid, std::string_view serial,
                     bool lock);

Result<void> WakeCameras(const Context& context, Client& client, int64_t sid);
Result<Bytes> Picture(const Context& context, Client& client, std::string_view uuid, int width);
Result<std::unique_ptr<Stream>> OpenFLV(const Context& context, Client& client,
                                        std::string_view uuid, int width);
Result<Room> LiveRoom(const Context& context, Client& client, int64_t sid, std::string_view uuid);

}  // namespace api

// An event that the cloud pushes over a WebSocket. One socket serves all systems of a user.
struct Event {
    int CID = 0;               // what happened, as a Contact ID code
    int64_t SID = 0;           // the system; 0 if not given
    std::string SensorSerial;  // of a camera only the last digits of its UUID
    std::string Camera;        // its UUID, if a camera saw or heard it
};

// All are called on the listening thread and must not block.
struct Listener {
    std::function<void(const Event&)> OnEvent;
    std::function<void()> OnSubscribed;  // events before this were missed
};

// Passes one message to the listener. Ignores messages of other kinds.
void Dispatch(std::string_view message, const Listener& listener);

// Keeps a connection to `address` until the context ends.
void Listen(const Context& context, Client& client, const std::string& address,
            const Listener& listener, const Logf& logf);

}  // namespace tarnwel::simplisafe
