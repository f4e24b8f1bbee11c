#pragma once

#include <string>
#include <string_view>

#include "internal/drivers/reolink/protocol/conn.h"

// Small exchanges on a signed-in connection: the camera's version, ports, password and battery.
namespace tarnwel::reolink::protocol {

struct Version {
    std::string Name;
    std::string Model;
    // Some cameras tell no serial number, or one of only zeros. Then this is the hardware address.
    std::string Serial;
    std::string Firmware;
};
Result<Version> ReadVersion(const Context& context, Conn& conn);

// The number if the camera told it; "" for one of only zeros, and for a hardware address.
std::string_view OwnSerial(std::string_view serial);

// Whether this is the camera with that serial number, and not a device that accepts any login: only
// who knows the password has the session's key. A missing serial number isn't compared.
Result<bool> IsGenuine(const Context& context, Conn& conn, std::string_view serial);

// `name` is "Http", "Https", "Rtmp", "Rtsp" or "Onvif".
Result<void> SetPort(const Context& context, Conn& conn, std::string_view name, bool on);

// CheckPlainPassword checks what cameras accept at all. CheckPassword also checks what this
// protocol can transmit, which excludes markup. The errors are texts for the user.
Result<void> CheckPlainPassword(std::string_view password);
Result<void> CheckPassword(std::string_view password);
// Some cameras hang up or fall silent instead of answering. That counts as a success, so only a new
// login proves the change.
Result<void> SetPassword(const Context& context, Conn& conn, std::string_view password);

struct Battery {
    int Percent = 0;
    bool Charging = false;
    bool Low = false;
};
// Fails with ErrNoBattery if the camera doesn't know the question, and with ErrRefused if it may
// only be busy.
inline constexpr ErrorKind ErrNoBattery{"reolink: no battery"};
Result<Battery> ReadBattery(const Context& context, Conn& conn);
Result<Battery> ParseBattery(std::string_view document);

// The camera's own documents.
struct Encoding {
    std::string Current;
    Result<std::string> Choices;  // can fail on its own
};
Result<Encoding> ReadEncoding(const Context& context, Conn& conn);

}  // namespace tarnwel::reolink::protocol
