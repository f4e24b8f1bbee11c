/*
 * Runs short exchanges on the caller's connection and turns the camera's XML replies into values,
 * keeping no state between calls. ReadVersion may put a hardware address where the serial number
 * belongs, and IsGenuine relies on OwnSerial to notice that and skip the comparison. Password
 * changes differ from the rest: the request is sent without waiting for its reply, then a loop
 * listens for a refusal.
 */
#include "internal/drivers/reolink/protocol/device.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/document.h"
#include "platform/net/neighbors.h"

namespace tarnwel::reolink::protocol {
namespace {

using namespace std::chrono_literals;

// Both limits are inclusive. The error text in CheckPlainPassword repeats them as words, so change
// them together.
constexpr size_t minPasswordLength = 8;
constexpr size_t maxPasswordLength = 31;
constexpr auto networkTimeout = 2s;
// The silence limit applies to each wait for a message and the timeout to the whole loop in
// SetPassword. If unrelated messages came every second, the silence limit would never be reached,
// and the loop would end after 10 seconds.
constexpr auto passwordTimeout = 10s;
constexpr auto passwordSilence = 2s;

Result<Battery> batteryOf(std::string_view document) {
    TRY(const auto root, xml::Parse(document));
    TRY(const auto percent, numberOf(root, "BatteryInfo/batteryPercent"));
    TRY(const auto low, numberOf(root, "BatteryInfo/lowPower"));
    // numberOf gives 0 for a missing element, which would look like an empty battery, so the text
    // itself is checked too.
    if (root.TextOf("BatteryInfo/batteryPercent").empty() || percent < 0 || percent > 100) {
        return Error("no batteryPercent from 0 to 100");
    }
    return Battery{.Percent = static_cast<int>(percent),
                   .Charging = root.TextOf("BatteryInfo/chargeStatus") == "charging",
                   .Low = low != 0};
}

std::string serialIn(std::string_view document) {
    // OwnSerial returns a view into the temporary string from xmlText, so the result has to be
    // copied before this statement ends.
    return std::string(OwnSerial(xmlText(document, "serialNumber")));
}

// Behind a Wi-Fi repeater the neighbour table has the repeater's, so the camera is asked first.
std::string hardwareAddress(const Context& context, Conn& conn) {
    // A failed or late reply is no error here; it just leads to the neighbour table. The short
    // limit keeps this extra question from using up the caller's time.
    const auto reply = conn.HostCommand(Scope(context, networkTimeout), command::Network);
    const auto told = reply ? net::MAC(xmlText(reply->Document, "mac")) : "";
    return told.empty() ? net::MAC(net::DeviceOf(conn.Host())) : told;
}

Result<std::string> videoDocument(const Context& context, Conn& conn, Channel channel,
                                  uint32_t command, std::string_view what) {
    TRY(auto reply, conn.Ask(context, channel, command));
    if (reply.Status == status::Ok) return std::move(reply.Document);
    return Errorf("reolink: the camera didn't say its video {} ({})", what, reply.Status);
}

}  // namespace

Result<Version> ReadVersion(const Context& context, Conn& conn) {
    TRY(const auto document, conn.Command(context, command::Version));
    Version version{.Name = xmlText(document, "name"),
                    .Model = xmlText(document, "type"),
                    .Serial = serialIn(document),
                    .Firmware = xmlText(document, "firmwareVersion")};
    // A serial number of "0000" was already turned into "" by serialIn, so it ends up here just
    // like a missing one.
    if (version.Serial.empty()) version.Serial = hardwareAddress(context, conn);
    return version;
}

std::string_view OwnSerial(std::string_view serial) {
    constexpr auto npos = std::string_view::npos;
    // "0000" and "" both give "", and so does anything with a colon, while "0012" is returned
    // whole. The result points into the argument's storage.
    return serial.find_first_not_of('0') == npos || serial.find(':') != npos ? "" : serial;
}

Result<bool> IsGenuine(const Context& context, Conn& conn, std::string_view serial) {
    TRY(const auto reply, conn.HostCommand(context, command::Version));
    const auto told = serialIn(reply.Document);
    // The caller's number may be a hardware address from ReadVersion. OwnSerial makes that "", so
    // it isn't held against the serial number. The reply must be sealed in every case.
    return reply.Sealed && (told.empty() || OwnSerial(serial).empty() || told == serial);
}

Result<void> SetPort(const Context& context, Conn& conn, std::string_view name, bool on) {
    constexpr std::string_view ports[] = {"Http", "Https", "Rtmp", "Rtsp", "Onvif"};
    // The name becomes part of a tag, which isn't escaped, so it must match the list exactly:
    // "Http" gives the element HttpPort, and "http" is an error.
    if (std::ranges::count(ports, name) == 0) return Error("reolink: no port " + Quote(name));
    TRY(conn.Command(context, command::SetPort,
                     body(record(Format("{}Port", name), field("enable", on ? 1 : 0)))));
    return {};
}

Result<void> CheckPlainPassword(std::string_view password) {
    if (password.size() < minPasswordLength || password.size() > maxPasswordLength) {
        return Error("the camera's password needs 8 to 31 letters, numbers or symbols");
    }
    // The range from '!' to '~' leaves out spaces and control characters. Octets above 127 fail
    // whether char is signed or not: they are either negative or greater than '~'.
    if (std::ranges::any_of(password, [](char c) { return c < '!' || c > '~'; })) {
        return Error(
            "the camera's password can only have plain letters, numbers and symbols, no spaces");
    }
    return {};
}

Result<void> CheckPassword(std::string_view password) {
    // The general check comes first, so "a<b" is reported as too short and not for its markup.
    TRY(CheckPlainPassword(password));
    if (password.find_first_of("<>&") != std::string_view::npos) {
        return Error("the camera's password can't have < > or & in it");
    }
    return {};
}

Result<void> SetPassword(const Context& context, Conn& conn, std::string_view password) {
    TRY(CheckPassword(password));
    // These aren't escaped: they contain no markup, and a camera might store "&#34;" as five
    // characters.
    const auto names =
        Format("<userName>{}</userName>\n<password>{}</password>\n", Admin, password);
    const auto entry = field("userSetState", "modify") + names + field("userLevel", 1);
    TRY(conn.Send(context, Channel::Host, command::SetUser, "",
                  body(record("UserList", group("User", entry)))));

    const Scope limited(context, passwordTimeout);
    // Any failure to receive ends the loop, be it silence, the time limit or a closed connection.
    while (const auto message = conn.Receive(limited, passwordSilence)) {
        // Other messages can arrive before the answer and say nothing about the password.
        if (message->Command != command::SetUser) continue;
        const auto code = message->Status;
        if (code == status::None || code == status::Ok) return {};
        return Refusal(code, Errorf("reolink: the camera didn't take the password ({})", code));
    }
    // This asks the caller's context, not the limited one: running out of the 10 seconds still
    // counts as success, but a caller that gave up gets its own error.
    if (context.Ended()) return context.Cause();
    return {};
}

Result<Battery> ReadBattery(const Context& context, Conn& conn) {
    TRY(const auto reply, conn.ChannelCommand(context, command::Battery));
    if (reply.Status != status::Ok) {
        return Error(Format("reolink: battery: status {}", reply.Status),
                     reply.Status == status::Unsupported ? ErrNoBattery : ErrRefused);
    }
    return ParseBattery(reply.Document);
}

Result<Battery> ParseBattery(std::string_view document) {
    auto battery = batteryOf(document);
    if (!battery) return Wrap("reolink: battery", battery.error());
    return battery;
}

Result<Encoding> ReadEncoding(const Context& context, Conn& conn) {
    TRY(auto current,
        videoDocument(context, conn, Channel::Video, command::GetCompression, "settings"));
    // Without its current settings the whole call fails. The choices are stored as a Result, so
    // their failure leaves the settings usable.
    return Encoding{
        .Current = std::move(current),
        .Choices = videoDocument(context, conn, Channel::Host, command::StreamChoices, "choices")};
}

}  // namespace tarnwel::reolink::protocol
