/*
 * Tests the limits of Wi-Fi details and the text of the code. Both tests walk a table and turn
 * each result into text with kit::Show, so that one table can hold successes and errors alike.
 */
#include <gtest/gtest.h>

#include "internal/drivers/reolink/setup/setup.h"
#include "tests/kit/octets.h"

namespace tarnwel::reolink::setup {
namespace {

TEST(WiFi, Check) {
    // Walks the edges: names of 32 and 33 octets, passwords of 7, 63, 64 and 65. The length 64
    // appears twice, because it passes with hexadecimal digits and fails with other letters.
    const std::pair<WiFi, const char*> cases[] = {
        {{std::string(32, 's'), ""}, "ok"},
        {{"Haus", std::string(63, 'g')}, "ok"},
        {{"Haus", std::string(64, 'F')}, "ok"},
        {{"  ", "geheim 12"}, "enter your Wi-Fi's name"},
        {{std::string(33, 's'), ""}, "that Wi-Fi name is too long: a name has at most 32 letters"},
        {{"Haus", "geheim \xff"}, "the Wi-Fi name or password has characters that can't be sent"},
        {{"Haus", std::string(64, 'g')},
         "a 64-character Wi-Fi key must contain only hexadecimal digits"},
        {{"Haus", "1234567"}, "a Wi-Fi password has 8 to 63 letters; check it and try again"},
        {{"Haus", std::string(65, 'f')},
         "a Wi-Fi password has 8 to 63 letters; check it and try again"},
    };
    for (const auto& [wifi, want] : cases) EXPECT_EQ(kit::Show(wifi.Check()), want);
}

TEST(WiFi, Code) {
    // The name of 32 octets, which Check accepts, must fail here. "12a4" has the right length, so
    // it reaches the test for digits.
    const struct {
        WiFi wifi;
        const char* number;
        const char* want;  // the text or its end
    } cases[] = {
        {{"Haus", "geheim 12"}, "", "<QR><S>Haus</S><P>geheim 12</P></QR>"},
        {{"Haus", ""}, " 0123 ", "<QR><S>Haus</S><P></P><C>0123</C></QR>"},
        {{"Haus", "a&b"}, "", "with < > or & in it from a code"},
        {{"Tür", ""}, "", "not accents or emoji"},
        {{std::string(32, 's'), ""}, "", "too long for a Reolink camera to read from a code"},
        {{"Haus", ""}, "12a4", "the 4 digits printed under the code on the camera"},
    };
    for (const auto& c : cases) {
        const auto got = kit::Show(WiFiQR(c.wifi, c.number));
        EXPECT_TRUE(got.ends_with(c.want)) << got;
    }
}

}  // namespace
}  // namespace tarnwel::reolink::setup
