#pragma once

#include <concepts>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "matter/tlv/encoding.h"
#include "platform/crypto/p256.h"

namespace tarnwel::matter {

// Writes the members of a command's structure.
using Fields = std::function<void(tlv::Writer& to)>;

inline void Put(tlv::Writer&, uint8_t, std::nullopt_t) {}
inline void Put(tlv::Writer& to, uint8_t tag, bool value) { to.Bool(tag, value); }
inline void Put(tlv::Writer& to, uint8_t tag, const Bytes& value) { to.OctetString(tag, value); }
inline void Put(tlv::Writer& to, uint8_t tag, const std::optional<Bytes>& value) {
    if (value) to.OctetString(tag, *value);
}
inline void Put(tlv::Writer& to, uint8_t tag, const char* value) { to.String(tag, value); }
template <std::integral Number>
void Put(tlv::Writer& to, uint8_t tag, Number value) {
    to.Uint(tag, static_cast<uint64_t>(value));
}

// Members with the tags 0, 1, 2 and so on. std::nullopt leaves one out.
template <class... T>
Fields With(const T&... values) {
    return [=](tlv::Writer& to) {
        uint8_t tag = 0;
        (Put(to, tag++, values), ...);
    };
}

// A field with octets, taken from an answer's text.
Bytes OctetsOf(const std::string& answer, int field);

// The public key in CSRRequest's answer, for which a certificate is requested.
crypto::PointOctets KeyOf(const std::string& answer);

}  // namespace tarnwel::matter
