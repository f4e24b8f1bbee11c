/*
 * Creates, checks, saves and reloads the pairing identity of an installation, and derives its
 * codes. Load reads the file through Parse, and only if there is none does New draw values for
 * Save to publish. The file decides when several programs start together, so the loser discards
 * its own values and reads the winner's.
 */
#include "internal/setupcode/setupcode.h"

#include <algorithm>

#include "base/text.h"
#include "matter/attest/attest.h"
#include "platform/files/files.h"

namespace tarnwel::setupcode {
namespace {

bool isPasscode(uint32_t code) {
    // The standard forbids these, since they are easy to guess.
    constexpr uint32_t trivial[] = {0,        11111111, 22222222, 33333333, 44444444, 55555555,
                                    66666666, 77777777, 88888888, 12345678, 87654321};
    return code <= 99999998 && std::count(std::begin(trivial), std::end(trivial), code) == 0;
}

Result<Setup> read(const std::string& path) {
    TRY(const auto content, files::Read(path));
    auto setup = Parse(AsText(content));
    if (!setup) return Wrap(path, setup.error());
    return setup;
}

}  // namespace

// Existing files use these keys, so after a renaming they would no longer load.
void Describe(json::Fields& fields, Setup& setup) {
    fields("passcode", setup.Passcode);
    fields("discriminator", setup.Discriminator);
    fields("uniqueID", setup.UniqueID);
}

bool Setup::Valid() const {
    return isPasscode(Passcode) && Discriminator < 4096 && !UniqueID.empty() &&
           UniqueID.size() <= 16;
}

Result<onboarding::Payload> Setup::Payload() const {
    TRY(const auto maker, attest::BuiltIn());
    onboarding::Payload payload;
    payload.VendorID = maker.VendorID;
    payload.ProductID = maker.ProductID;
    payload.Discriminator = Discriminator;
    payload.Passcode = Passcode;
    return payload;
}

Result<PairingCodes> Setup::Codes() const {
    TRY(const auto payload, Payload());
    PairingCodes codes;
    TRY(codes.Manual, payload.ManualCode());
    TRY(codes.QR, payload.QRCode());
    // The later position comes first, as an insertion shifts what follows: 34970112332 becomes
    // 3497011-2332 and then 3497-011-2332.
    if (codes.Manual.size() == 11) codes.Manual.insert(7, "-").insert(4, "-");
    return codes;
}

Result<Setup> Parse(std::string_view content) {
    TRY(auto setup, json::Decode<Setup>(content));
    if (!setup.Valid()) {
        return Error("not a valid setup; delete it (and pair again) to make a new one");
    }
    return setup;
}

Setup New(crypto::Random& random, const std::string& uniqueID) {
    Setup setup;
    // The initial 0 is forbidden, so at least one draw happens. 27 bits reach 134217727; values
    // that are too large are drawn again rather than reduced, which keeps the allowed ones equally
    // likely.
    while (!isPasscode(setup.Passcode)) {
        setup.Passcode = ReadBig<uint32_t>(random.Octets(4)) >> 5;  // 27 bits
    }
    setup.Discriminator = ReadBig<uint16_t>(random.Octets(2)) & 0xfff;
    setup.UniqueID = uniqueID.empty() ? HexUpper(random.Octets(6)) : uniqueID;
    return setup;
}

Result<Setup> Load(const std::string& path, const std::string& uniqueID, crypto::Random& random) {
    auto setup = read(path);
    // Other errors, such as from a damaged file, are returned, so an existing file is left as it
    // is.
    if (setup || !Is(setup.error(), system::ErrNotFound)) return setup;
    setup = New(random, uniqueID);
    const auto saved = Save(path, *setup);
    if (saved) return setup;
    if (!Is(saved.error(), system::ErrExists)) return saved.error();
    return read(path);  // another program has made the file; it appears only when complete
}

Result<void> Save(const std::string& path, const Setup& setup) {
    return files::Publish(path, AsBytes(json::Encode(setup) + "\n"));
}

}  // namespace tarnwel::setupcode
