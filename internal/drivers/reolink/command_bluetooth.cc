// "reolink bluetooth": lists the cameras that are waiting for a Wi-Fi, or sends it to one.

#include "base/text.h"
#include "internal/drivers/reolink/bluetooth/send.h"
#include "internal/drivers/reolink/command.h"
#include "internal/drivers/reolink/udp/transport.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;
using driver::Call;

constexpr Duration sendTimeout = 2min;

Result<void> scan(const Call& call, const std::string& uid, const Logf& trace) {
    TRY(const auto client, bluez::Client::Open(call.Ctx));
    client->Trace = trace;
    if (!uid.empty()) call.Say("The UID's name: " + bluetooth::BLEName(uid));
    TRY(const auto heard, bluetooth::Scan(call.Ctx, *client));
    for (const auto& camera : heard.Cameras) {
        call.Say(Format("{}  {}  {} dBm", camera.Name, camera.Address, camera.RSSI));
    }
    call.Say(Format("{} Reolink cameras waiting, of {} devices heard", heard.Cameras.size(),
                    heard.Devices));
    return {};
}

Result<void> send(const Call& call, const std::string& uid, bluetooth::BLEWiFi wifi) {
    if (wifi.SSID.empty()) {
        return Error("reolink bluetooth -ssid NAME [-uid UID] [-country US] [-v], or -scan");
    }
    TRY(wifi.Password, call.Console.ReadPassword(call.Ctx, "Wi-Fi password: "));
    TRY(bluetooth::CheckBLEWiFi(wifi));
    auto sent = bluetooth::Send(Scope(call.Ctx, sendTimeout), uid, wifi);
    if (!sent && !Is(sent.error(), bluetooth::ErrNoReply)) return sent;
    call.Say(sent ? "The camera joined the Wi-Fi."
                  : "The camera took the Wi-Fi but didn't answer; it often joins anyway. Look for "
                    "it on the network in a minute.");
    return {};
}

}  // namespace

Result<void> runBluetooth(const Call& call, const Routes&) {
    bool scanOnly = false;
    bool verbose = false;
    std::string uid;
    std::string ssid;
    std::string country = bluetooth::Country();
    // Stray words are refused: options after them would be ignored. Without its -uid, any camera
    // could get the password.
    TRY(parseOnlyOptions(
        call, {{"scan", &scanOnly,
                "only list the Reolink cameras heard over Bluetooth, and the name each UID gives"},
               {"uid", &uid, "the camera's UID, on its label"},
               {"ssid", &ssid, "the Wi-Fi name"},
               {"country", &country, "the two-letter country for the Wi-Fi's channels"},
               {"v", &verbose, "print each step"}}));

    uid = UpperCase(uid);
    std::erase(uid, ' ');
    if (!uid.empty()) TRY(udp::CheckUID(uid));
    Logf trace;
    if (verbose) trace = [&](const std::string& line) { call.Say("  " + line); };

    if (scanOnly) return scan(call, uid, trace);
    return send(call, uid, {.SSID = ssid, .Country = UpperCase(country), .Trace = trace});
}

}  // namespace tarnwel::reolink
