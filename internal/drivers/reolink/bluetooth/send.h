#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/reolink/bluetooth/provision.h"
#include "platform/bluez/client.h"

// Finding the camera that waits for its Wi-Fi, for the wizard and the command line alike. All of it
// runs on the caller's thread. A UID is in capitals and without blanks.
namespace tarnwel::reolink::bluetooth {

inline constexpr ErrorKind ErrNoCamera{"reolink: no camera waiting to be set up over Bluetooth"};

// Looks for the camera for up to 20 s, connects and runs SendWiFi, with the link's own MTU. With a
// UID only the camera of that UID gets the Wi-Fi; without one, a camera that is alone after 8 s.
Result<void> Send(const Context& context, std::string_view uid, const BLEWiFi& wifi);
// The same over a client that is open already.
Result<void> SendOver(const Context& context, bluez::Client& client, std::string_view uid,
                      BLEWiFi wifi);

struct Heard {
    std::vector<bluez::Device> Cameras;  // that wait; their names are fit to be printed
    size_t Devices = 0;                  // of all kinds
};
// Listens for the whole 20 s, and sends nothing.
Result<Heard> Scan(const Context& context, bluez::Client& client);

// What the web page advises after a failed Send. ErrNoReply is no failure to the user.
Error Problem(const Error& failure);

// That of TARNWEL_COUNTRY, or "US".
std::string Country();

}  // namespace tarnwel::reolink::bluetooth
