/*
 * Turns text into the codewords of a QR symbol, for versions 1 to 10. dataOf packs the text into
 * bits and pads them to the symbol's capacity. codewords splits that into blocks, computes
 * Reed-Solomon correction for each, and interleaves first the data and then the correction. It
 * doesn't check the length, so fits must have accepted the same text, version and level before.
 */
#include "internal/qr/codewords.h"

#include <algorithm>
#include <array>

namespace tarnwel::qr {
namespace {

// A character's position is its value in the symbol, from 0 for "0" to 44 for ":", so the order
// must not change.
constexpr std::string_view alphabet = "0123456789ABCDEFGHIJKLMNOPQRSTUVWXYZ $%*+-./:";

// One other character, such as a lower-case letter, makes the whole text go as bytes. An empty
// text counts as alphanumeric.
bool isAlphanumeric(std::string_view text) { return text.find_first_not_of(alphabet) == text.npos; }

// How a symbol's codewords are split into blocks. The data is divided evenly; if there is a
// remainder, the last blocks have one codeword more.
struct layout {
    int Correction;  // codewords per block
    int Blocks;
};

// Data and correction together, for versions 1 to 10.
constexpr int allCodewords[] = {26, 44, 70, 100, 134, 172, 196, 242, 292, 346};
constexpr layout layouts[][4] = {
    //  L        M        Q        H         version
    {{7, 1}, {10, 1}, {13, 1}, {17, 1}},   // 1
    {{10, 1}, {16, 1}, {22, 1}, {28, 1}},  // 2
    {{15, 1}, {26, 1}, {18, 2}, {22, 2}},  // 3
    {{20, 1}, {18, 2}, {26, 2}, {16, 4}},  // 4
    {{26, 1}, {24, 2}, {18, 4}, {22, 4}},  // 5
    {{18, 2}, {16, 4}, {24, 4}, {28, 4}},  // 6
    {{20, 2}, {18, 4}, {18, 6}, {26, 5}},  // 7
    {{24, 2}, {22, 4}, {22, 6}, {26, 6}},  // 8
    {{30, 2}, {22, 5}, {20, 8}, {24, 8}},  // 9
    {{18, 4}, {26, 5}, {24, 8}, {28, 8}},  // 10
};

// The version must be 1 to 10, and Level's values must follow the order of the columns.
layout layoutOf(int version, Level level) {
    return layouts[version - 1][static_cast<size_t>(level)];
}

// Version 5 at Q has 134 - 18 * 4 = 62.
int dataCodewords(int version, Level level) {
    const auto [correction, blocks] = layoutOf(version, level);
    return allCodewords[version - 1] - correction * blocks;
}

// The width of the length field, which grows at version 10. fits and dataOf both take it from
// here.
int countBits(int version, bool alphanumeric) {
    if (alphanumeric) return version < 10 ? 9 : 11;
    return version < 10 ? 8 : 16;
}

class bitWriter {
public:
    // Writes the highest of the bits first: 0b0010 in 4 bits makes a new octet 0x20. With a count
    // of 0 or less it writes nothing.
    void Put(size_t value, int bits) {
        while (bits-- > 0) {
            // A new octet starts as zero, so the bits left over in the last one are already the
            // zero fill that the symbol needs.
            if (count % 8 == 0) octets.push_back(0);
            octets.back() =
                static_cast<uint8_t>(octets.back() | (value >> bits & 1) << (7 - count % 8));
            count++;
        }
    }
    int Count() const { return count; }
    Bytes Octets() && { return std::move(octets); }

private:
    Bytes octets;
    int count = 0;
};

void putPayload(bitWriter& to, std::string_view text, bool alphanumeric) {
    if (!alphanumeric) {
        for (const char c : text) to.Put(static_cast<uint8_t>(c), 8);
        return;
    }
    for (; text.size() >= 2; text.remove_prefix(2)) {
        // "AC" is 10 * 45 + 12 = 462. The largest pair is 44 * 45 + 44 = 2024, which fits in 11
        // bits.
        to.Put(alphabet.find(text[0]) * 45 + alphabet.find(text[1]), 11);
    }
    if (!text.empty()) to.Put(alphabet.find(text[0]), 6);
}

Bytes dataOf(std::string_view text, int version, Level level) {
    const bool alphanumeric = isAlphanumeric(text);
    const int capacity = dataCodewords(version, level);
    bitWriter bits;
    // The mode: alphanumeric or bytes.
    bits.Put(alphanumeric ? 0b0010 : 0b0100, 4);
    bits.Put(text.size(), countBits(version, alphanumeric));
    putPayload(bits, text, alphanumeric);
    bits.Put(0, std::min(4, 8 * capacity - bits.Count()));  // the terminator, if there is room

    auto data = std::move(bits).Octets();
    // The XOR switches between 0xEC and 0x11, the two pad codewords, starting with 0xEC.
    for (uint8_t pad = 0xEC; data.size() < static_cast<size_t>(capacity); pad ^= 0xEC ^ 0x11) {
        data.push_back(pad);
    }
    return data;
}

// Arithmetic in GF(256) modulo x^8 + x^4 + x^3 + x^2 + 1, by logarithms.
struct field {
    std::array<uint8_t, 510> Power{};  // the table repeats, so that sums need no modulo
    std::array<uint8_t, 256> Logarithm{};

    // Fills both tables with the powers of 2, which run through all 255 values other than 0 before
    // they repeat.
    constexpr field() {
        int value = 1;
        for (size_t i = 0; i < 255; i++) {
            Power[i] = Power[i + 255] = static_cast<uint8_t>(value);
            Logarithm[static_cast<size_t>(value)] = static_cast<uint8_t>(i);
            // Doubling 128 gives 256, and the XOR with 0x11D brings it back to 0x1D, within a
            // byte.
            value = value << 1 ^ (value >= 128 ? 0x11D : 0);
        }
    }

    constexpr uint8_t Times(uint8_t a, uint8_t b) const {
        // Zero has no logarithm, so it is handled first. For 2 and 4 the logarithms 1 and 2 add up
        // to 3, and the power is 8.
        return a == 0 || b == 0 ? 0 : Power[size_t{Logarithm[a]} + Logarithm[b]];
    }
};
constexpr field gf;

// (x - 1)(x - 2)(x - 4)…, without its leading 1.
Bytes generator(size_t degree) {
    Bytes factors(degree);
    // Starts as the polynomial 1, with the highest power first and the constant last.
    factors.back() = 1;
    for (size_t root = 0; root < degree; root++) {
        for (size_t i = 0; i < degree; i++) {
            const uint8_t next = i + 1 < degree ? factors[i + 1] : 0;
            // Multiplies by (x - root); here XOR both adds and subtracts. For degree 2, {0, 1}
            // becomes {1, 1} and then {3, 2}, which is x^2 + 3x + 2. Going upwards, the next
            // factor is read before it is replaced.
            factors[i] = gf.Times(factors[i], gf.Power[root]) ^ next;
        }
    }
    return factors;
}

// The remainder of the data, shifted up, divided by the generator.
Bytes correctionOf(ByteView data, const Bytes& generator) {
    Bytes remainder(generator.size());
    for (const uint8_t octet : data) {
        // One step of long division: the factor cancels the leading term. That is why the
        // generator can leave out its leading 1, and the shift drops the term.
        const uint8_t factor = octet ^ remainder.front();
        std::rotate(remainder.begin(), remainder.begin() + 1, remainder.end());
        remainder.back() = 0;
        for (size_t i = 0; i < remainder.size(); i++) {
            remainder[i] ^= gf.Times(generator[i], factor);
        }
    }
    return remainder;
}

// The first codeword of each block, then the second of each, …
void interleave(const std::vector<Bytes>& blocks, Bytes& into) {
    for (size_t i = 0; i < blocks.back().size(); i++) {  // the last block is the longest
        for (const auto& block : blocks) {
            if (i < block.size()) into.push_back(block[i]);
        }
    }
}

}  // namespace

bool fits(std::string_view text, int version, Level level) {
    const bool alphanumeric = isAlphanumeric(text);
    const int count = countBits(version, alphanumeric);
    // Must agree with what putPayload writes.
    const size_t payload =
        alphanumeric ? text.size() / 2 * 11 + text.size() % 2 * 6 : text.size() * 8;
    // The length must fit its field, and all bits the data codewords. "HELLO WORLD" takes 4 + 9 +
    // 61 = 74 bits: version 1 has room at Q with 104, but not at H with 72.
    return text.size() < size_t{1} << count &&
           4 + static_cast<size_t>(count) + payload <=
               8 * static_cast<size_t>(dataCodewords(version, level));
}

Bytes codewords(std::string_view text, int version, Level level) {
    const auto data = dataOf(text, version, level);
    const auto layout = layoutOf(version, level);
    const auto count = static_cast<size_t>(layout.Blocks);
    const auto divisor = generator(static_cast<size_t>(layout.Correction));

    std::vector<Bytes> blocks;
    std::vector<Bytes> corrections;
    ByteView left = data;
    for (size_t i = 0; i < count; i++) {
        // Version 5 at Q splits 62 codewords into 15, 15, 16 and 16.
        const size_t length = left.size() / (count - i);  // so the longer blocks come last
        blocks.push_back(Copy(left.first(length)));
        corrections.push_back(correctionOf(left.first(length), divisor));
        left = left.subspan(length);
    }
    Bytes all;
    interleave(blocks, all);
    interleave(corrections, all);
    return all;
}

}  // namespace tarnwel::qr
