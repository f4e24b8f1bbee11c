/*
 * Checks Wi-Fi details and builds the text of the code that a camera reads from a screen. Check
 * holds the limits of Wi-Fi, WiFiQR those of the code. WiFiQR doesn't call Check, so a caller that
 * wants both sets of limits must call both. Sizes are counted in octets, not in letters: an "ü" in
 * UTF-8 takes two.
 */
#include "internal/drivers/reolink/setup/wifi.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::reolink::setup {
namespace {

constexpr size_t maxSSIDSize = 32;
constexpr size_t maxSSIDSizeInCode = 31;
constexpr size_t minPassphraseSize = 8;
constexpr size_t rawKeySize = 64;  // in hexadecimal digits; a passphrase is shorter
constexpr size_t numberLength = 4;

bool allBetween(std::string_view text, char first, char last) {
    return std::ranges::all_of(text, [=](char c) { return c >= first && c <= last; });
}

}  // namespace

Result<void> WiFi::Check() const {
    // Trimming serves this test alone; the name keeps its spaces.
    if (Trim(SSID).empty()) return Error("enter your Wi-Fi's name");
    if (SSID.size() > maxSSIDSize) {
        return Error("that Wi-Fi name is too long: a name has at most 32 letters");
    }
    if (!IsUtf8(SSID) || !IsUtf8(Password)) {
        return Error("the Wi-Fi name or password has characters that can't be sent");
    }
    // Comes before the length test below, which lets 64 pass because this one has settled it.
    if (Password.size() == rawKeySize && !ParseHex(Password)) {
        return Error("a 64-character Wi-Fi key must contain only hexadecimal digits");
    }
    if (!Password.empty() &&
        (Password.size() < minPassphraseSize || Password.size() > rawKeySize)) {
        return Error("a Wi-Fi password has 8 to 63 letters; check it and try again");
    }
    return {};
}

Result<std::string> WiFiQR(const WiFi& wifi, std::string_view number) {
    // Joined so that one search covers both. The result takes them unescaped, so these three
    // characters would read as markup.
    const auto both = wifi.SSID + wifi.Password;
    if (both.find_first_of("<>&") != std::string::npos) {
        return Error(
            "a Reolink camera can't read a Wi-Fi name or password with < > or & in it from a code");
    }
    // The octets of an "ü" in UTF-8 fall outside this range whether char is signed or not.
    if (!allBetween(both, ' ', '~')) {
        return Error(
            "a Reolink camera can only read plain letters, numbers and symbols from a code, not "
            "accents or emoji");
    }
    // A name of 32 octets passes Check but fails here.
    if (wifi.SSID.size() > maxSSIDSizeInCode || wifi.Password.size() > rawKeySize) {
        return Error(
            "that Wi-Fi name or password is too long for a Reolink camera to read from a code");
    }
    number = Trim(number);
    if (!number.empty() && (number.size() != numberLength || !allBetween(number, '0', '9'))) {
        return Error("the camera's number is the 4 digits printed under the code on the camera");
    }
    return Format("<QR><S>{}</S><P>{}</P>{}</QR>", wifi.SSID, wifi.Password,
                  number.empty() ? "" : Format("<C>{}</C>", number));
}

}  // namespace tarnwel::reolink::setup
