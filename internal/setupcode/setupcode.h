#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "matter/onboarding/payload.h"
#include "platform/crypto/random.h"
#include "platform/json/record.h"

namespace tarnwel::setupcode {

// The codes in the form for people.
struct PairingCodes {
    std::string Manual;  // "3497-011-2332"
    std::string QR;      // "MT:..."
};

// The permanent identity of this installation: the passcode for pairing, and the numbers that
// identify it.
struct Setup {
    uint32_t Passcode = 0;
    uint16_t Discriminator = 0;  // 12 bits
    std::string UniqueID;        // 1 to 16 octets

    bool Valid() const;
    Result<onboarding::Payload> Payload() const;
    Result<PairingCodes> Codes() const;
};
void Describe(json::Fields& fields, Setup& setup);

// Makes new ones. An empty id is replaced by a random one.
Setup New(crypto::Random& random, const std::string& uniqueID);

Result<Setup> Parse(std::string_view content);  // of the file

// Reads the file. The first call creates it, and it never changes. Programs that do so at the same
// time get the same codes.
Result<Setup> Load(const std::string& path, const std::string& uniqueID,
                   crypto::Random& random = crypto::SystemRandom());

// Saves codes that Load couldn't save, such as with a full disk. Fails with ErrExists if another
// program has created the file meanwhile.
Result<void> Save(const std::string& path, const Setup& setup);

}  // namespace tarnwel::setupcode
