#include "platform/picture/grey.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::picture {
namespace {

// A PNG begins with the signature, then width, height, 8 bits a pixel, greys.
TEST(Grey, BecomesAPng) {
    Grey picture(3, 2);
    picture.At(2, 1) = 0;
    const auto png = EncodePng(picture);
    ASSERT_GT(png.size(), 26);
    EXPECT_EQ(Hex(ByteView(png).first(26)),
              "89504e470d0a1a0a0000000d494844520000000300000002"
              "0800");
}

}  // namespace
}  // namespace tarnwel::picture
