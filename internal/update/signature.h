#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::update {

// A release is a few files side by side. "SHA256SUMS.txt" holds their checksums, and
// "SHA256SUMS.txt.sig" a line for each signature of it: "ed25519 KEYID SIGNATURE", the last in
// base64. What is signed is the text `SignedContext` and then the checksums' file.

inline constexpr std::string_view SignedContext = "tarnwel-release-v1\n";

inline constexpr size_t MaxSignatures = 4096;  // octets of their file

using ReleaseKey = std::array<uint8_t, 32>;  // an Ed25519 public key

std::string KeyID(ByteView key);  // 16 hexadecimal digits

// From base64.
Result<std::vector<ReleaseKey>> ParseKeys(const std::vector<std::string>& texts);

// Succeeds when one of the keys has signed the checksums.
Result<void> Verify(std::string_view sums, std::string_view signatures,
                    const std::vector<ReleaseKey>& keys);

// The file's checksum, in small hexadecimal digits, as the checksums have it; "" when they don't.
std::string Checksum(std::string_view sums, std::string_view file);

}  // namespace tarnwel::update
