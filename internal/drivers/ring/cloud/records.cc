/*
 * Turns the JSON that Ring sends about cameras, chimes, hubs, modes and tickets into typed
 * records, and works out what the driver asks of them. The Describe overloads tie JSON names to
 * fields while a text is decoded, and the methods then only read those fields. Battery and signal
 * figures, whose JSON type varies, stay raw until numberIn or roundedIn reads them. Apart from the
 * records, ParseRefreshToken unpacks a sign-in and leaves its push credentials to parsePNC.
 */
#include "internal/drivers/ring/cloud/records.h"

#include <algorithm>
#include <cmath>

#include "base/base64.h"
#include "base/join.h"
#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/ring/cloud/client.h"
#include "platform/http/message.h"

namespace tarnwel::ring {
namespace {

// Of exported push credentials.
constexpr size_t privateKeySize = 32;
constexpr size_t publicKeySize = 65;
constexpr size_t authSecretSize = 16;

// A number, or a text that holds one.
std::optional<double> numberIn(const json::Value& value) {
    // The text is tried first, so "87" counts as 87. Real() answers where the text holds no
    // number.
    const auto number = ParseReal(value.Text());
    return number ? number : value.Real();
}

std::optional<int> roundedIn(const json::Value& value) {
    constexpr double maxFigure = 1e9;  // fits an int
    const auto number = numberIn(value);
    // The negated comparison also turns down NaN, which compares false with everything. The limit
    // keeps the cast in range: 1e300 gives nothing, while "-61.5" becomes -62 because lround
    // rounds halves away from zero.
    if (!number || !(std::abs(*number) <= maxFigure)) return std::nullopt;
    return static_cast<int>(std::lround(*number));
}

// A member that the report lacks reads as null and so is falsy too; BatteryLevel relies on this.
bool isFalsy(const json::Value& value) {
    return value.IsNull() || value == json::Value(false) || value.Real() == 0.0 ||
           value == json::Value("");
}

// Malformed text becomes null, whose members read as empty, so callers can look up nested names
// without checking first.
json::Value parseOrNull(std::string_view text) { return json::Parse(text).value_or(json::Value()); }

// Empty if the text isn't URL-safe base64.
Bytes keyIn(const json::Value& value) {
    // Padding is dropped so that keys written with and without it decode alike.
    std::string_view text = value.Text();
    while (text.ends_with('=')) text.remove_suffix(1);
    return DecodeBase64Url(text).value_or(Bytes());
}

// Takes the credentials as an object or as a text that holds the object's JSON. They are read
// without checks and judged together at the end, so the result is either complete or absent.
std::optional<push::Credentials> parsePNC(const json::Value& given) {
    const auto pnc = given.Is() == json::Kind::Text ? parseOrNull(given.Text()) : given;
    const auto& gcm = pnc["gcm"];
    push::Credentials found{
        .AppID = gcm["appId"].Text(),
        .Endpoint = setting::PushSend.Get() + "/fcm/send/" + gcm["token"].Text(),
        .Token = pnc["fcm"]["token"].Text(),
        .PrivateKey = keyIn(pnc["keys"]["privateKey"]),
        .PublicKey = keyIn(pnc["keys"]["publicKey"]),
        .AuthSecret = keyIn(pnc["keys"]["authSecret"]),
    };
    // The private key is a number, written without its leading zeros.
    if (auto& key = found.PrivateKey; !key.empty() && key.size() < privateKeySize) {
        // A key of 31 bytes 0xff becomes 00 ff ff and so on, 32 bytes in all. An empty key stays
        // empty, or a missing one would turn into 32 zeros and pass the size check below.
        key.insert(key.begin(), privateKeySize - key.size(), 0);
    }

    // The ids use the full range of 64 bits, up to 18446744073709551615. The optionals are kept
    // for the check below, since the 0 that replaces an unreadable id can't be told from a real 0.
    const auto id = ParseNumber<uint64_t>(gcm["androidId"].Text());
    const auto token = ParseNumber<uint64_t>(gcm["securityToken"].Text());
    found.AndroidID = id.value_or(0);
    found.SecurityToken = token.value_or(0);
    const bool complete = id && token && !found.Token.empty() && !gcm["token"].Text().empty() &&
                          found.PrivateKey.size() == privateKeySize &&
                          found.PublicKey.size() == publicKeySize &&
                          found.AuthSecret.size() == authSecretSize;
    if (!complete) return std::nullopt;
    return found;
}

}  // namespace

// Unknown values add nothing, so a camera without a report gets an empty summary.
std::string Health::Summary() const {
    std::vector<std::string> parts;
    if (!Connected.value_or(true)) parts.emplace_back("not connected");
    if (RSSI || !RSSICategory.empty()) {
        // The reference points into the vector and is good only until the next element is added.
        auto& signal = parts.emplace_back(Network.empty() ? "signal" : Network);
        if (RSSI) signal += Format(" {} dBm", *RSSI);
        if (!RSSICategory.empty()) signal += Format(" ({})", RSSICategory);
    }
    if (!PacketLoss.empty()) parts.push_back("packet loss " + PacketLoss);
    // Mains power hides the battery: with "ac_power" 1 and 80 percent the text says just "on
    // mains".
    if (OnMains) {
        parts.emplace_back("on mains");
    } else if (Battery) {
        parts.push_back(Format("battery {} %", *Battery));
    }
    if (!RunMode.empty()) parts.push_back(RunMode);
    // The texts come from Ring and may hold line breaks: a run mode of "a\nb" becomes "a b", which
    // keeps the summary on one log line.
    return OneLine(JoinTexts(parts, ", "));
}

// Listing::logHealth compares this with the key it logged last. A value added only to Summary
// therefore brings no new log line when it changes.
std::string Health::Key() const {
    return Format("{}|{}|{}|{}|{}|{}|{}", Connected.value_or(false), RSSICategory, PacketLoss,
                  Network, OnMains, BatteryCategory, RunMode);
}

Health Camera::HealthOf() const {
    const auto& report = HealthReport;
    Health health{
        .RSSI = roundedIn(report["rssi"]),
        .RSSICategory = report["rssi_category"].Text(),
        .PacketLoss = report["packet_loss_category"].Text(),
        .Network = report["network_connection_value"].Text(),
        .OnMains = roundedIn(report["ac_power"]) == 1,
        .Battery = roundedIn(report["battery_percentage"]),
        .BatteryCategory = report["battery_percentage_category"].Text(),
        .RunMode = report["run_mode"].Text(),
    };
    // Only a real true or false is taken over. With anything else Connected stays unknown, and
    // Summary doesn't claim that the camera is off the network.
    if (report["connected"].Is() == json::Kind::Truth) {
        health.Connected = report["connected"].Truth();
    }
    return health;
}

std::optional<int> Camera::BatteryLevel() const {
    // Some wired cameras report a level; only their health report shows that they have no battery.
    if (HealthReport.Is() == json::Kind::Object && isFalsy(HealthReport["battery_percentage"]) &&
        isFalsy(HealthReport["battery_present"]) &&
        isFalsy(HealthReport["second_battery_percentage"])) {
        // The three values must all be falsy. A report with "battery_present" true keeps a
        // "battery_life" of 100, and one with false and no percentages discards it.
        return std::nullopt;
    }
    std::optional<int> lowest;
    for (const auto& told : {numberIn(Battery), numberIn(Battery2)}) {
        // NaN would pass through clamp, and casting it to int is undefined. Clamping comes before
        // the cast for the same reason. The cast cuts off fractions: "87" and 55.5 give 87 and 55,
        // so the result is 55.
        if (!told || std::isnan(*told)) continue;
        const int level = static_cast<int>(std::clamp(*told, 0.0, 100.0));
        lowest = std::min(level, lowest.value_or(level));
    }
    return lowest;
}

// A wired camera may still have a level, so both conditions are needed.
bool Camera::OnBattery() const { return BatteryLevel() && Settings.PowerMode != "wired"; }

std::vector<Camera> Devices::Cameras() const {
    std::vector<Camera> all;
    for (const auto* list : {&Doorbots, &StickupCams, &AuthorizedDoorbots}) {
        // The flag is set on the copy in the result; the lists themselves stay as decoded. What
        // makes a camera a doorbell is the list it came in, not its kind.
        for (const auto& camera : *list) all.emplace_back(camera).Doorbell = list != &StickupCams;
    }
    return all;
}

std::vector<Camera> Devices::Intercoms() const {
    auto intercoms = Other;
    std::erase_if(intercoms, [](const Camera& device) {
        return device.Kind != "intercom_handset_audio" && device.Kind != "intercom_handset_video";
    });
    return intercoms;
}

// An empty mode means that the answer named none, which is no basis for switching.
bool LocationMode::Switchable() const {
    return !ReadOnly && !Mode.empty() && Mode != "disabled" && Mode != "unset";
}

std::vector<std::string> Ticket::Hubs() const {
    std::vector<std::string> hubs;
    for (const auto& asset : Assets) {
        // Prefixes are compared because kinds carry suffixes: "base_station_v1" is a hub, plain
        // "base" isn't.
        if (asset.Kind.starts_with("base_station") || asset.Kind.starts_with("beams_bridge")) {
            hubs.push_back(asset.UUID);
        }
    }
    return hubs;
}

std::string Ticket::SocketURL() const {
    // The secret may hold characters with a meaning in URLs, such as the slash in "t/1", and is
    // escaped for the query. The host goes in as it came.
    return Format("wss://{}/ws?authcode={}&ack=false", Host, http::EscapeQuery(Secret));
}

static void Describe(json::Fields& fields, AlertList& alerts) {
    fields("connection", alerts.Connection);
    fields("battery", alerts.Battery);
}

static void Describe(json::Fields& fields, Camera::SettingList& settings) {
    fields("live_view_disabled", settings.LiveViewDisabled);
    fields("motion_detection_enabled", settings.MotionDetection);
    fields("power_mode", settings.PowerMode);
}

// Doorbell has no JSON name here, since Devices::Cameras derives it.
void Describe(json::Fields& fields, Camera& camera) {
    fields("id", camera.ID);
    fields("description", camera.Description);
    fields("kind", camera.Kind);
    fields("location_id", camera.LocationID);
    fields("alerts", camera.Alerts);
    fields("subscribed", camera.Subscribed);
    fields("subscribed_motions", camera.SubscribedMotions);
    fields("settings", camera.Settings);
    // The field is optional so that a null "led_status" still means a light, one that is dark,
    // while a missing one means no light. For the siren null and missing both mean that there is
    // none.
    fields("led_status", camera.LEDStatus);
    fields("siren_status", camera.Siren);
    fields("battery_life", camera.Battery);
    fields("battery_life_2", camera.Battery2);
    fields("health", camera.HealthReport);
}

static void Describe(json::Fields& fields, Chime::Snooze& snooze) {
    fields("seconds_left", snooze.SecondsLeft);
}

static void Describe(json::Fields& fields, Chime& chime) {
    fields("id", chime.ID);
    fields("description", chime.Description);
    fields("location_id", chime.LocationID);
    fields("alerts", chime.Alerts);
    fields("do_not_disturb", chime.DoNotDisturb);
}

static void Describe(json::Fields& fields, Devices::Hub& hub) {
    fields("location_id", hub.LocationID);
}

void Describe(json::Fields& fields, Devices& devices) {
    fields("doorbots", devices.Doorbots);
    fields("authorized_doorbots", devices.AuthorizedDoorbots);
    fields("stickup_cams", devices.StickupCams);
    fields("base_stations", devices.BaseStations);
    fields("beams_bridges", devices.BeamsBridges);
    fields("chimes", devices.Chimes);
    fields("other", devices.Other);
}

void Describe(json::Fields& fields, Place& place) {
    fields("location_id", place.ID);
    fields("name", place.Name);
}

void Describe(json::Fields& fields, LocationMode& mode) {
    fields("mode", mode.Mode);
    fields("readOnly", mode.ReadOnly);
}

static void Describe(json::Fields& fields, Ticket::Asset& asset) {
    fields("uuid", asset.UUID);
    fields("kind", asset.Kind);
}

void Describe(json::Fields& fields, Ticket& ticket) {
    fields("assets", ticket.Assets);
    fields("host", ticket.Host);
    fields("ticket", ticket.Secret);
}

// This never fails: whatever can't be unpacked is returned, trimmed, as the refresh token itself.
ExportedToken ParseRefreshToken(std::string_view text) {
    const std::string trimmed(Trim(text));
    for (const char* missingPadding : {"", "=", "=="}) {
        // Copied base64 often lacks its padding. "eyJydCI6InIifQ" has 14 characters and decodes to
        // {"rt":"r"} once "==" makes them 16.
        const auto octets = DecodeBase64(trimmed + missingPadding);
        if (!octets) continue;
        const auto document = parseOrNull(AsText(*octets));
        // A bare token can happen to be valid base64. Only a document with a non-empty "rt" counts
        // as an export, so such a token still ends up at the last return.
        if (document["rt"].Text().empty()) continue;
        return {document["rt"].Text(), document["hid"].Text(), parsePNC(document["pnc"])};
    }
    return {.Refresh = trimmed};
}

}  // namespace tarnwel::ring
