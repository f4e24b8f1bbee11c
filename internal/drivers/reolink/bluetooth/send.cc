#include "internal/drivers/reolink/bluetooth/send.h"

#include <cstdlib>
#include <optional>

#include "base/text.h"
#include "base/utf8.h"

namespace tarnwel::reolink::bluetooth {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view serviceUUID = "3d24bfff-0bcb-08bd-e5fc-0647025b2dce";
constexpr std::string_view characteristicUUID = "0000aaaa-0000-1000-8000-00805f9b34fb";

constexpr Duration scanTime = 20s;
constexpr Duration minScanForLoneCamera = 8s;  // gives a second camera time to be heard
constexpr Duration connectTimeout = 20s;

std::vector<bluez::Device> waitingCameras(std::vector<bluez::Device> devices) {
    std::erase_if(devices, [](const auto& device) { return !device.Name.starts_with(NamePrefix); });
    for (auto& camera : devices) camera.Name = OneLine(camera.Name);
    return devices;
}

std::optional<bluez::Device> pick(const std::vector<bluez::Device>& cameras, std::string_view uid) {
    if (uid.empty()) return cameras.size() == 1 ? std::optional(cameras.front()) : std::nullopt;
    const auto name = BLEName(uid);
    for (const auto& camera : cameras) {
        if (camera.Name == name) return camera;
    }
    return std::nullopt;
}

Result<bluez::Device> findCamera(const Context& context, bluez::Client& client,
                                 std::string_view uid) {
    const Scope limited(context, scanTime);
    const auto began = context.Time().Now().Mono;
    const auto enough = [&](const std::vector<bluez::Device>& devices) {
        return (!uid.empty() || context.Time().Now().Mono - began > minScanForLoneCamera) &&
               pick(waitingCameras(devices), uid).has_value();
    };
    TRY(const auto devices, client.Scan(limited, enough));
    if (context.Ended()) return context.Cause();

    const auto cameras = waitingCameras(devices);
    if (const auto camera = pick(cameras, uid)) return *camera;
    if (cameras.empty()) return ErrNoCamera;
    std::string names;
    for (const auto& camera : cameras) names += (names.empty() ? "" : ", ") + camera.Name;
    return Errorf(
        "reolink: {} Reolink cameras are waiting over Bluetooth ({}) and none is the one "
        "with this UID",
        cameras.size(), names);
}

}  // namespace

Result<void> Send(const Context& context, std::string_view uid, const BLEWiFi& wifi) {
    TRY(const auto client, bluez::Client::Open(context));
    client->Trace = wifi.Trace;
    return SendOver(context, *client, uid, wifi);
}

Result<void> SendOver(const Context& context, bluez::Client& client, std::string_view uid,
                      BLEWiFi wifi) {
    TRY(const auto camera, findCamera(context, client, uid));
    if (wifi.Trace) {
        wifi.Trace(
            Format("camera {} ({}), signal {} dBm", camera.Name, camera.Address, camera.RSSI));
    }
    TRY(const auto characteristic, client.Connect(Scope(context, connectTimeout), camera.Path,
                                                  serviceUUID, characteristicUUID));
    TRY(characteristic->Notify(context));

    wifi.MTU = characteristic->MTU();
    const BLELink link{
        .Read = std::bind_front(&bluez::Characteristic::Read, characteristic.get()),
        .Write = std::bind_front(&bluez::Characteristic::Write, characteristic.get()),
    };
    return SendWiFi(context, link, wifi);
}

Result<Heard> Scan(const Context& context, bluez::Client& client) {
    const Scope limited(context, scanTime);
    TRY(const auto devices, client.Scan(limited, [](const auto&) { return false; }));
    return Heard{waitingCameras(devices), devices.size()};
}

Error Problem(const Error& failure) {
    if (Is(failure, bluez::ErrNoBluetooth)) {
        return Error(
            "This computer has no Bluetooth the helper can use, so it can't send the Wi-Fi that "
            "way.");
    }
    if (Is(failure, bluez::ErrSwitchedOff)) {
        return Error(
            "Bluetooth is switched off on this computer. Switch it on and press Continue again.");
    }
    if (Is(failure, ErrNoCamera)) {
        return Error(
            "The helper can't hear the camera over Bluetooth. Switch it on and wait until it says "
            "it's ready to be set up, or hold its reset button until it speaks. Keep it within a "
            "few metres of this computer, close the Reolink app on any phone nearby, and press "
            "Continue again.");
    }
    if (As<WiFiError>(failure) != nullptr) {
        return Error(
            "The camera got the Wi-Fi over Bluetooth but couldn't join it. Check the Wi-Fi name "
            "and "
            "password, and that the camera is close enough to your router, then start again.");
    }
    if (Is(failure, ErrTimeout) || Is(failure, ErrCancelled)) {
        return Error(
            "That took too long. Keep the camera close to this computer and press Continue again.");
    }
    return Errorf("Sending the Wi-Fi over Bluetooth didn't work ({}). Press Continue to try again.",
                  failure);
}

std::string Country() {
    const char* chosen = std::getenv("TARNWEL_COUNTRY");
    const auto country = UpperCase(Trim(chosen != nullptr ? chosen : ""));
    return country.size() == 2 ? country : "US";
}

}  // namespace tarnwel::reolink::bluetooth
