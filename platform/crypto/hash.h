#pragma once

#include <array>
#include <initializer_list>
#include <memory>

#include "base/bytes.h"

namespace tarnwel::crypto {

using Sha1Sum = std::array<uint8_t, 20>;
using Sha256Sum = std::array<uint8_t, 32>;
using Sha512Sum = std::array<uint8_t, 64>;
using Md5Sum = std::array<uint8_t, 16>;

// The hash of all parts joined.
Sha1Sum Sha1(std::initializer_list<ByteView> parts);
Sha256Sum Sha256(std::initializer_list<ByteView> parts);
Sha512Sum Sha512(std::initializer_list<ByteView> parts);
inline Sha256Sum Sha256(ByteView octets) { return Sha256({octets}); }
Md5Sum Md5(ByteView octets);  // broken: only for devices that demand it

// SHA-256 of octets that come in pieces.
class Sha256Stream {
public:
    Sha256Stream();
    Sha256Stream(Sha256Stream&&) noexcept;
    Sha256Stream& operator=(Sha256Stream&&) noexcept;
    ~Sha256Stream();
    void Add(ByteView octets);
    Sha256Sum Sum() const;  // the sum so far; more octets can follow

private:
    struct state;
    std::unique_ptr<state> hash;
};

Sha1Sum HmacSha1(ByteView key, std::initializer_list<ByteView> parts);
Sha256Sum HmacSha256(ByteView key, std::initializer_list<ByteView> parts);
Sha512Sum HmacSha512(ByteView key, std::initializer_list<ByteView> parts);

// HKDF (RFC 5869). `length` is at most 255 times the hash's own.
Bytes HkdfSha256(ByteView secret, ByteView salt, ByteView info, size_t length);
Bytes HkdfSha512(ByteView secret, ByteView salt, ByteView info, size_t length);

Bytes Pbkdf2Sha256(ByteView password, ByteView salt, uint32_t rounds, size_t length);

// CRC-32 as in Ethernet and gzip. It finds damage, not forgery.
uint32_t Crc32(ByteView octets);

// The same polynomial from any start value, without the final inversion: for protocols with a
// variant of their own. Crc32(x) is ~RawCrc32(0xFFFFFFFF, x).
uint32_t RawCrc32(uint32_t start, ByteView octets);

// CRC-32C (Castagnoli), with another polynomial. Meant for short messages: it is slow.
uint32_t Crc32c(ByteView octets);

}  // namespace tarnwel::crypto
