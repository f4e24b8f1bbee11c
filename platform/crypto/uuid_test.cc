/*
 * Feeds RandomUuid fixed octets to check which bits it replaces and where the hyphens go.
 */
#include <gtest/gtest.h>

#include <algorithm>

#include "platform/crypto/random.h"
#include "tests/kit/octets.h"

namespace tarnwel::crypto {
namespace {

// RFC 9562, A.3.
TEST(Uuid, StandardExample) {
    struct : Random {
        void Fill(std::span<uint8_t> into) override {
            // The version digit 3 must become 4, and the variant octet 5b must become 9b.
            std::ranges::copy(kit::FromHex("919108f7 52d1 3320 5bac f847db4148a8"), into.begin());
        }
    } random;
    EXPECT_EQ(UuidText(RandomUuid(random)), "919108f7-52d1-4320-9bac-f847db4148a8");
}

}  // namespace
}  // namespace tarnwel::crypto
