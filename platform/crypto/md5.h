#pragma once

#include <array>

#include "base/bytes.h"

namespace tarnwel::crypto {

// MD5 (RFC 1321) is broken: only for devices that demand it.
using Md5Sum = std::array<uint8_t, 16>;
Md5Sum Md5(ByteView octets);

}  // namespace tarnwel::crypto
