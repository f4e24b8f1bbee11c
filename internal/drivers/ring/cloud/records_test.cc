/*
 * Checks the values derived from Ring's records by folding each result into one line of text and
 * comparing it with a table. The first test decodes camera records and describes them with told();
 * the second builds exported sign-ins with pushDocument and reads them back through
 * ParseRefreshToken. A new edge case usually needs just another row.
 */
#include "internal/drivers/ring/cloud/records.h"

#include <gtest/gtest.h>

#include "base/base64.h"
#include "base/text.h"

namespace tarnwel::ring {
namespace {

// Properties that the camera lacks leave no word, so a row also proves their absence. Trim removes
// the space at the front and the one left by an empty summary.
std::string told(const Camera& camera) {
    std::string text;
    if (const auto level = camera.BatteryLevel()) text += Format(" {}%", *level);
    if (camera.OnBattery()) text += " unplugged";
    if (camera.HasLight()) text += camera.LightOn() ? " lit" : " dark";
    if (camera.HasSiren()) text += camera.SirenOn() ? " loud" : " quiet";
    return std::string(Trim(text + ' ' + camera.HealthOf().Summary()));
}

TEST(Records, HealthSummary) {
    // Besides plain values the rows hold texts in place of numbers, nulls, wrong types such as a
    // list for "health", and figures out of range: 120 is capped at 100, and 1e300 vanishes from
    // the summary.
    const std::pair<const char*, const char*> cases[] = {
        {R"({"battery_life":"87","battery_life_2":55.5})", "55% unplugged"},
        {R"({"battery_life":120,"settings":{"power_mode":"wired"}})", "100%"},
        {R"({"battery_life":null,"siren_status":null})", ""},
        {R"({"battery_life":100,"health":{"battery_percentage":null,"battery_present":false}})",
         ""},
        {R"({"battery_life":100,"health":{"battery_present":true}})", "100% unplugged"},
        {R"({"led_status":null,"siren_status":{"seconds_remaining":0}})", "dark quiet"},
        {R"({"led_status":"on","siren_status":{"seconds_remaining":9}})", "lit loud"},
        {R"({"led_status":{"x":1},"siren_status":"?","health":[]})", "dark quiet"},
        {R"({"health":{"connected":false,"rssi":1e300}})", "not connected"},
        {R"({"health":{"rssi":"-61.5","ac_power":1,"battery_percentage":80}})",
         "signal -62 dBm, on mains"},
        {R"({"health":{"rssi_category":"good","network_connection_value":"wifi","run_mode":"a\nb",)"
         R"("packet_loss_category":"poor","battery_percentage":"80"}})",
         "wifi (good), packet loss poor, battery 80 %, a b"},
    };
    for (const auto& [record, want] : cases) {
        EXPECT_EQ(told(json::Decode<Camera>(record).value()), want) << record;
    }
}

// The private key has 31 bytes and padding, so it passes only if both are put right. The public
// key's size is a parameter so that a caller can spoil that one value.
json::Value pushDocument(size_t publicKeySize) {
    using json::Value;
    return Value::Object({
        {"keys", Value::Object({{"privateKey", EncodeBase64Url(Bytes(31, 0xff)) + "=="},
                                {"publicKey", EncodeBase64Url(Bytes(publicKeySize, 4))},
                                {"authSecret", EncodeBase64Url(Bytes(16, 1))}})},
        {"gcm",
         Value::Object(
             {{"token", "g"}, {"androidId", "18446744073709551615"}, {"securityToken", "2"}})},
        {"fcm", Value::Object({{"token", "f"}})},
    });
}

TEST(Records, ExportedTokens) {
    const auto wrapped = [](const char* token, const json::Value& pnc) {
        return EncodeBase64(AsBytes(
            json::Encode(json::Value::Object({{"rt", token}, {"hid", "h"}, {"pnc", pnc}}))));
    };
    // In order: refresh token, hardware id, push token, Android id, the first two bytes of the
    // private key, endpoint. The "00" is the zero put before the 31 bytes, and the endpoint
    // contains the default of PushSend.
    const char* withPush = "r h f 18446744073709551615 00ff https://fcm.googleapis.com/fcm/send/g";
    // An expected text ends in a space where there is no hardware id. An export with an empty "rt"
    // comes back whole, as if it were a bare token.
    const std::pair<std::string, std::string> cases[] = {
        {" plain.token\n", "plain.token "},
        {"eyJydCI6InIifQ", "r "},  // {"rt":"r"} without its padding
        {wrapped("", {}), wrapped("", {}) + " "},
        {wrapped("r", pushDocument(65)), withPush},
        {wrapped("r", json::Encode(pushDocument(65))), withPush},
        {wrapped("r", pushDocument(64)), "r h"},
    };
    for (const auto& [text, want] : cases) {
        const auto token = ParseRefreshToken(text);
        auto got = token.Refresh + ' ' + token.HardwareID;
        // Nothing is added without credentials, so "r h" shows that a public key of 64 bytes costs
        // the push part but not the sign-in.
        if (const auto& push = token.Push) {
            got += Format(" {} {} {} {}", push->Token, push->AndroidID,
                          Hex(push->PrivateKey).substr(0, 4), push->Endpoint);
        }
        EXPECT_EQ(got, want);
    }
}

}  // namespace
}  // namespace tarnwel::ring
