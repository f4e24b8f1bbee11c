#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::update {

using Version = std::array<uint64_t, 3>;

// Parses "1.0.359"; nothing for any other form.
std::optional<Version> Parse(std::string_view text);

// Whether both are versions and `other` is the higher one.
bool Newer(std::string_view current, std::string_view other);

// A release is a folder with a few files. "SHA256SUMS.txt" has their checksums.
// "SHA256SUMS.txt.sig" has a line for each signature of it: "ed25519 KEYID SIGNATURE", the last in
// base64. The signed text is `SignedContext` followed by the checksums' file.

inline constexpr std::string_view SignedContext = "tarnwel-release-v1\n";

inline constexpr size_t MaxSignatures = 4096;  // the limit for their file, in octets

using ReleaseKey = std::array<uint8_t, 32>;  // an Ed25519 public key

std::string KeyID(ByteView key);  // 16 hexadecimal digits

// Parses base64.
Result<std::vector<ReleaseKey>> ParseKeys(const std::vector<std::string>& texts);

// Succeeds if one of the keys has signed the checksums.
Result<void> Verify(std::string_view sums, std::string_view signatures,
                    const std::vector<ReleaseKey>& keys);

// The file's checksum from `sums`, in lower-case hexadecimal digits, or "".
std::string Checksum(std::string_view sums, std::string_view file);

}  // namespace tarnwel::update
