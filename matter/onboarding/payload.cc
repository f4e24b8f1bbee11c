/*
 * Turns a device's onboarding information into the two texts that a user can give to a controller:
 * a decimal code to type and a QR code to scan. Both methods first call check, because the packing
 * that follows relies on its ranges. The manual code packs numbers into decimal groups of fixed
 * width and adds a check digit. The QR code writes fields bit by bit and encodes the octets in
 * base 38.
 */
#include "matter/onboarding/payload.h"

#include <algorithm>
#include <array>

#include "base/text.h"

namespace tarnwel::onboarding {

namespace {

// Codes that are too easy to guess.
constexpr std::array<uint32_t, 11> forbidden{0,        11111111, 22222222, 33333333,
                                             44444444, 55555555, 66666666, 77777777,
                                             88888888, 12345678, 87654321};

Result<void> check(const Payload& payload) {
    if (payload.Version != 0) {
        return Errorf("onboarding: version {}, want 0", payload.Version);
    }
    // The limit also refuses 99999999, which is therefore not in the list.
    if (payload.Passcode > 99999998 ||
        std::ranges::find(forbidden, payload.Passcode) != forbidden.end()) {
        return Error("onboarding: invalid passcode");
    }
    if (payload.Flow > Flow::Custom) {
        return Errorf("onboarding: unknown commissioning flow {}",
                      static_cast<uint8_t>(payload.Flow));
    }
    if (payload.Discriminator > (payload.ShortDiscriminator ? 0xF : 0xFFF)) {
        return Error("onboarding: discriminator out of range");
    }
    return {};
}

// Verhoeff's check digit finds every wrong digit and every swap of neighbours. It uses the
// symmetries of a pentagon: turns (0 to 4) and reflections (5 to 9), whose product depends on their
// order.
int product(int a, int b) {
    const int turned = a < 5 ? a + b % 5 : a - b % 5 + 5;
    return turned % 5 + ((a < 5) == (b < 5) ? 0 : 5);
}

char checkDigit(std::string_view digits) {
    static constexpr int moved[] = {1, 5, 7, 6, 2, 8, 3, 0, 9, 4};  // once for each place
    int sum = 0;
    // Places count from the right and start at 1, since place 0 belongs to the check digit itself.
    // For "0000010000" the sum ends as 7.
    for (size_t place = 1; place <= digits.size(); place++) {
        int digit = digits[digits.size() - place] - '0';
        // Eight moves bring every digit back to itself, so the remainder is enough.
        for (size_t i = 0; i < place % 8; i++) digit = moved[digit];
        sum = product(sum, digit);
    }
    // A turn is undone by the turn that completes the circle, such as 2 by 3. A reflection undoes
    // itself, so a sum of 7 gives '7'.
    return static_cast<char>('0' + (sum < 5 ? (5 - sum) % 5 : sum));  // the inverse
}

class bitWriter {
public:
    // Writes the lowest bit first and fills each octet from its lowest bit. Bits of value above
    // the given number are dropped.
    void Add(uint32_t value, int bits) {
        for (int i = 0; i < bits; i++, used++) {
            if (used % 8 == 0) Octets.push_back(0);
            Octets.back() |= (value >> i & 1) << (used % 8);
        }
    }
    Bytes Octets;

private:
    int used = 0;
};

// Encodes three octets as five characters, two as four, and one as two.
std::string base38(ByteView octets) {
    static constexpr std::string_view alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ-.";
    static constexpr int characters[] = {0, 2, 4, 5};
    std::string text;
    while (!octets.empty()) {
        const size_t count = std::min<size_t>(octets.size(), 3);
        uint32_t value = 0;
        // The first octet is the lowest, and the lowest character comes first: 88 FF 07 is 524168,
        // which gives "Y.K90".
        for (size_t i = count; i-- > 0;) value = value << 8 | octets[i];
        for (int i = 0; i < characters[count]; i++, value /= 38) text += alphabet[value % 38];
        octets = octets.subspan(count);
    }
    return text;
}

}  // namespace

Result<std::string> Payload::ManualCode() const {
    TRY(check(*this));
    // A manual code has room for the upper 4 bits only: 0x9AB becomes 9.
    const uint32_t shortForm = ShortDiscriminator ? Discriminator : Discriminator >> 8;
    const bool named = Flow != Flow::Standard;
    // With discriminator 3840 and passcode 20202021, the short form is 15: 15 >> 2 gives "3", 3 <<
    // 14 plus the low 14 bits (549) gives "49701", and the rest gives "1233".
    auto digits = Format("{}{:05}{:04}", (named ? 4 : 0) | shortForm >> 2,
                         (shortForm & 3) << 14 | (Passcode & 0x3FFF), Passcode >> 14);
    if (named) digits += Format("{:05}{:05}", VendorID, ProductID);
    return digits + checkDigit(digits);
}

Result<std::string> Payload::QRCode() const {
    TRY(check(*this));
    if (ShortDiscriminator) {
        return Error("onboarding: a QR code needs the full 12-bit discriminator");
    }
    bitWriter bits;
    bits.Add(Version, 3);
    bits.Add(VendorID, 16);
    bits.Add(ProductID, 16);
    bits.Add(static_cast<uint8_t>(Flow), 2);
    bits.Add(Capabilities, 8);
    bits.Add(Discriminator, 12);
    bits.Add(Passcode, 27);
    // The fields take 84 bits. These four complete the eleventh octet, and Extra follows on a
    // whole one.
    bits.Add(0, 4);
    Append(bits.Octets, Extra);
    return "MT:" + base38(bits.Octets);
}

}  // namespace tarnwel::onboarding
