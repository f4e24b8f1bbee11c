/*
 * Compares both onboarding codes with known texts and checks that invalid payloads are refused.
 * Show turns a result into text, the code or the error, so one table can hold both kinds of
 * outcome. The cases are variations of one valid payload, or sets of values at the edges of the
 * packing.
 */
#include "matter/onboarding/payload.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::onboarding {
namespace {

using kit::Show;

TEST(Payload, Codes) {
    const Payload known{
        .VendorID = 0xFFF1, .ProductID = 0x8000, .Discriminator = 3840, .Passcode = 20202021};
    // Changes a fresh copy each time, so no case carries over the change of another.
    const auto with = [&](auto change) {
        Payload payload = known;
        change(payload);
        return payload;
    };
    const struct {
        Payload payload;
        std::string manual;
        std::string qr;
    } cases[] = {
        {known, "34970112332", "MT:Y.K90AFN00KA0648G00"},
        {with([](Payload& p) {
             // 15 is the upper 4 bits of 3840 (0xF00), so the manual code stays the same, while
             // the QR code lacks the other 8 bits.
             p.Discriminator = 15;
             p.ShortDiscriminator = true;
         }),
         "34970112332", "onboarding: a QR code needs the full 12-bit discriminator"},
        // With one more octet, the last two of the fixed part make a full group of three.
        {with([](Payload& p) {
             // The fixed part has 11 octets, so 5 more make 16: five groups of three and a single
             // octet. That gives 27 characters instead of 19, and the last two, "R6", stand for
             // 0xFF.
             p.Extra = {0, 'a', 'b', 'c', 0xFF};
         }),
         "34970112332", "MT:Y.K90AFN00KA0648G000BLQ43R6"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(Show(c.payload.ManualCode()), c.manual);
        EXPECT_EQ(Show(c.payload.QRCode()), c.qr);
    }

    // Both methods must give the same error, as they share one check. The numbers are the first
    // ones out of range: 4096 needs 13 bits and 16 needs 5. 99999999 is refused by the limit,
    // 12345678 by the list.
    const std::pair<Payload, const char*> refused[] = {
        {with([](Payload& p) { p.Version = 1; }), "onboarding: version 1, want 0"},
        {with([](Payload& p) { p.Passcode = 12345678; }), "onboarding: invalid passcode"},
        {with([](Payload& p) { p.Passcode = 99999999; }), "onboarding: invalid passcode"},
        {with([](Payload& p) { p.Flow = static_cast<Flow>(3); }),
         "onboarding: unknown commissioning flow 3"},
        {with([](Payload& p) { p.Discriminator = 4096; }),
         "onboarding: discriminator out of range"},
        {with([](Payload& p) {
             p.Discriminator = 16;
             p.ShortDiscriminator = true;
         }),
         "onboarding: discriminator out of range"},
    };
    for (const auto& [payload, want] : refused) {
        EXPECT_EQ(Show(payload.ManualCode()), want);
        EXPECT_EQ(Show(payload.QRCode()), want);
    }
}

TEST(Payload, ManualCodes) {
    const struct {
        uint16_t discriminator;
        uint32_t passcode;
        Flow flow;
        const char* want;
    } cases[] = {
        {0, 1, Flow::Standard, "00000100007"},
        {0x9AB, 99999998, Flow::Standard, "22483061030"},
        {0x5FF, 34567890, Flow::Standard, "13041821099"},
        {3840, 20202021, Flow::UserIntent, "749701123365521327687"},  // with the vendor and product
    };
    for (const auto& c : cases) {
        const Payload payload{.VendorID = 0xFFF1,
                              .ProductID = 0x8000,
                              .Flow = c.flow,
                              .Discriminator = c.discriminator,
                              .Passcode = c.passcode};
        EXPECT_EQ(Show(payload.ManualCode()), c.want);
    }
}

}  // namespace
}  // namespace tarnwel::onboarding
