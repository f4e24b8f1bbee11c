#pragma once

#include <cstdint>
#include <string>

#include "base/bytes.h"
#include "base/result.h"

namespace tarnwel::onboarding {

enum class Flow : uint8_t { Standard, UserIntent, Custom };

inline constexpr uint8_t OnIpNetwork = 4;  // a bit of Capabilities

// The information that a controller needs to find a new device and to prove that the owner allows
// it.
struct Payload {
    uint8_t Version = 0;
    uint16_t VendorID = 0;
    uint16_t ProductID = 0;
    onboarding::Flow Flow = onboarding::Flow::Standard;
    uint8_t Capabilities = OnIpNetwork;
    uint16_t Discriminator = 0;       // 12 bits
    bool ShortDiscriminator = false;  // only the upper 4 bits are known
    uint32_t Passcode = 0;
    Bytes Extra;  // TLV; only in the QR code

    Result<std::string> ManualCode() const;  // 11 digits; 21 unless the flow is standard
    Result<std::string> QRCode() const;      // "MT:..."
};

}  // namespace tarnwel::onboarding
