#include "base/base64.h"

#include <algorithm>

namespace tarnwel {

namespace {

constexpr std::string_view standard =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/";
constexpr std::string_view forNames =
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";

std::string encode(ByteView octets, std::string_view alphabet, bool padded) {
    std::string text;
    text.reserve((octets.size() + 2) / 3 * 4);
    for (size_t i = 0; i < octets.size(); i += 3) {
        const size_t have = std::min<size_t>(octets.size() - i, 3);
        uint32_t group = 0;
        for (size_t j = 0; j < 3; j++) group = group << 8 | (j < have ? octets[i + j] : 0U);
        for (size_t j = 0; j <= have; j++) text += alphabet[group >> (18 - 6 * j) & 63];
        if (padded) text.append(3 - have, '=');
    }
    return text;
}

std::optional<Bytes> decode(std::string_view text, std::string_view alphabet, bool padded) {
    Bytes octets;
    octets.reserve(text.size() / 4 * 3);
    uint32_t group = 0;
    size_t have = 0;
    size_t padding = 0;
    for (const char c : text) {
        if (c == '\n' || c == '\r') continue;
        if (padded && c == '=') {
            padding++;
            continue;
        }
        const size_t value = alphabet.find(c);
        if (value == alphabet.npos || padding > 0) return std::nullopt;
        group = group << 6 | static_cast<uint32_t>(value);
        if (++have == 4) {
            AppendBig(octets, static_cast<uint8_t>(group >> 16));
            AppendBig(octets, static_cast<uint16_t>(group));
            group = 0;
            have = 0;
        }
    }
    // A lone character holds no whole octet; 2 and 3 hold one and two.
    if (have == 1 || padding != (padded && have > 0 ? 4 - have : 0)) return std::nullopt;
    if (have == 2) octets.push_back(static_cast<uint8_t>(group >> 4));
    if (have == 3) AppendBig(octets, static_cast<uint16_t>(group >> 2));
    return octets;
}

}  // namespace

std::string EncodeBase64(ByteView octets) { return encode(octets, standard, true); }
std::optional<Bytes> DecodeBase64(std::string_view text) { return decode(text, standard, true); }
std::string EncodeBase64Url(ByteView octets) { return encode(octets, forNames, false); }
std::optional<Bytes> DecodeBase64Url(std::string_view text) {
    return decode(text, forNames, false);
}

}  // namespace tarnwel
