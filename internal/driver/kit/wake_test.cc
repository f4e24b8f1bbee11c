#include "internal/driver/kit/wake.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "platform/crypto/hash.h"

namespace tarnwel::driver {
namespace {

TEST(HardwareAddress, Parse) {
    for (const auto* text : {"A8:23:fe:01:02:03", "A8-23-FE-01-02-03", "a823.fe01.0203"}) {
        EXPECT_EQ(HardwareAddress::Parse(text).value().Text(), "a8:23:fe:01:02:03");
    }
    for (const auto* text : {"", "a823fe010203", "a8:23:fe:01:02", "a8:23:fe:01:02:03:04:05",
                             "a8:23-fe:01:02:03", "a8:23:fe:1:02:003", "a8:23:fe:01:02:0g"}) {
        EXPECT_FALSE(HardwareAddress::Parse(text)) << text;
    }
}

TEST(Wake, MagicPacket) {
    const auto packet = MagicPacket(HardwareAddress::Parse("a8:23:fe:01:02:03").value());
    EXPECT_EQ(Hex(crypto::Sha256({packet})),
              "d8ab5599280435079d4106b6b05572d96abc2d18e4dd1116478d317364502f83");
}

}  // namespace
}  // namespace tarnwel::driver
