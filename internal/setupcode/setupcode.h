#pragma once

#include <cstdint>
#include <string>

#include "matter/onboarding/payload.h"
#include "platform/crypto/random.h"
#include "platform/json/record.h"

namespace tarnwel::setupcode {

// As people see them.
struct PairingCodes {
    std::string Manual;  // "3497-011-2332"
    std::string QR;      // "MT:..."
};

// What makes this installation the same device for ever: the passcode that lets a home in, and the
// numbers by which it is found and known.
struct Setup {
    uint32_t Passcode = 0;
    uint16_t Discriminator = 0;  // 12 bits
    std::string UniqueID;        // 1 to 16 octets

    bool Valid() const;
    Result<onboarding::Payload> Payload() const;
    Result<PairingCodes> Codes() const;
};
void Describe(json::Fields& fields, Setup& setup);

// A fresh one; an empty id is made up as well.
Setup New(crypto::Random& random, const std::string& uniqueID);

// Reads the file, which is made on the first call and never changes. Programs that do this at once
// agree on one.
Result<Setup> Load(const std::string& path, const std::string& uniqueID,
                   crypto::Random& random = crypto::SystemRandom());

// For one that Load couldn't save, such as with a full disk. ErrExists when another program has
// made the file meanwhile.
Result<void> Save(const std::string& path, const Setup& setup);

}  // namespace tarnwel::setupcode
