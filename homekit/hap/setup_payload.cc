/*
 * Makes and checks setup codes, and packs a code, a category and a setup id into the text for a QR
 * code. NewCode draws random numbers until ValidCode accepts one, and SetupURI later gets the
 * number back by keeping only the digits. The functions share no state; the source of randomness
 * comes in as an argument.
 */
#include "homekit/hap/setup_payload.h"

#include <algorithm>
#include <array>

#include "base/base64.h"
#include "base/text.h"
#include "platform/crypto/hash.h"

namespace tarnwel::hap {

namespace {

constexpr std::string_view letters = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ";

bool isDigit(char c) { return c >= '0' && c <= '9'; }

std::string digitsOf(std::string_view code) {
    std::string digits;
    std::copy_if(code.begin(), code.end(), std::back_inserter(digits), isDigit);
    return digits;
}

bool isForbidden(const std::string& digits) {
    const bool same = std::all_of(digits.begin(), digits.end(),
                                  [&](char digit) { return digit == digits.front(); });
    return same || digits == "12345678" || digits == "87654321";
}

}  // namespace

std::string NewCode(crypto::Random& random) {
    for (;;) {
        // Leading zeros count as digits: 3145154 becomes 03145154 and then 031-45-154.
        const std::string digits = Format("{:08}", random.Below(100'000'000));
        const std::string code =
            digits.substr(0, 3) + '-' + digits.substr(3, 2) + '-' + digits.substr(5);
        if (ValidCode(code)) return code;
    }
}

bool ValidCode(std::string_view code) {
    if (code.size() != 10) return false;
    for (size_t i = 0; i < code.size(); i++) {
        const bool right = i == 3 || i == 6 ? code[i] == '-' : isDigit(code[i]);
        if (!right) return false;
    }
    return !isForbidden(digitsOf(code));
}

std::string NewSetupID(crypto::Random& random) {
    std::string id;
    for (int i = 0; i < 4; i++) id += letters[random.Below(letters.size())];
    return id;
}

std::string SetupURI(std::string_view code, int category, std::string_view setupID) {
    constexpr uint64_t overIp = uint64_t{1} << 28;
    const auto number = ParseNumber<uint64_t>(digitsOf(code)).value_or(0);
    // The number of a valid code is below 2^27, so it never reaches the flag in bit 28, and the
    // category starts at bit 31. For category 2 and 031-45-154 this gives 4294967296 + 268435456 +
    // 3145154 = 4566547906, which the loop writes as 0023ISYWY.
    uint64_t payload = (static_cast<uint64_t>(category) & 0xFF) << 31 | overIp | number;
    std::string text(9, '0');
    for (auto digit = text.rbegin(); digit != text.rend(); digit++) {
        *digit = letters[payload % letters.size()];
        payload /= letters.size();
    }
    return "X-HM://" + text + std::string(setupID);
}

std::string SetupHash(std::string_view setupID, std::string_view accessoryID) {
    const auto sum = crypto::Sha512({AsBytes(setupID), AsBytes(accessoryID)});
    return EncodeBase64(ByteView(sum).first(4));
}

}  // namespace tarnwel::hap
