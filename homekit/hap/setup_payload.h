#pragma once

#include <string>
#include <string_view>

#include "platform/crypto/random.h"

namespace tarnwel::hap {

// A setup code is eight digits, written "031-45-154". HomeKit forbids twelve of them.
std::string NewCode(crypto::Random& random = crypto::SystemRandom());
bool ValidCode(std::string_view code);

// Four characters that distinguish accessories with the same setup code when a phone scans them.
std::string NewSetupID(crypto::Random& random = crypto::SystemRandom());

// The text of the QR code to pair with: "X-HM://0023ISYWY7OSX".
std::string SetupURI(std::string_view code, int category, std::string_view setupID);
// The advertised form of the setup id, by which a phone finds the scanned accessory.
std::string SetupHash(std::string_view setupID, std::string_view accessoryID);

}  // namespace tarnwel::hap
