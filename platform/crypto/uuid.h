/*
 * Declares the 16-octet UUID, a maker that takes a replaceable random source, and its text form.
 */
#pragma once

#include <array>
#include <string>

#include "platform/crypto/random.h"

namespace tarnwel::crypto {

using Uuid = std::array<uint8_t, 16>;

Uuid RandomUuid(Random& random = SystemRandom());  // version 4 (RFC 9562)
std::string UuidText(const Uuid& id);              // "919108f7-52d1-4320-9bac-f847db4148a8"

}  // namespace tarnwel::crypto
