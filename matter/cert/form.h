#pragma once

#include <chrono>
#include <cstdint>

#include "matter/cert/cert.h"

// Inside this package only: what the two forms of a certificate share.

namespace tarnwel::cert {

// Certificates count seconds from here.
inline constexpr WallTime epoch = std::chrono::sys_days{std::chrono::January / 1 / 2000};

// The tags of a certificate's extensions.
inline constexpr uint8_t BasicConstraintsTag = 1;
inline constexpr uint8_t KeyUsageTag = 2;
inline constexpr uint8_t ExtKeyUsageTag = 3;
inline constexpr uint8_t SubjectKeyTag = 4;
inline constexpr uint8_t AuthorityKeyTag = 5;
inline constexpr uint8_t FutureTag = 6;  // any number of them, each whole in DER

inline constexpr uint8_t PrintableFlag = 0x80;  // in the tag of a name's attribute

// Whether an unknown X.509 extension is critical: then nobody may trust the certificate without
// understanding it.
Result<bool> futureCritical(ByteView extension);

}  // namespace tarnwel::cert
