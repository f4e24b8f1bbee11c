#include "base/base64.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

std::string decoded(std::string_view text) {
    const auto octets = DecodeBase64(text);
    return octets ? std::string(AsText(*octets)) : "refused";
}

TEST(Base64, KnownTexts) {  // RFC 4648
    const struct {
        const char* plain;
        const char* text;
    } cases[] = {{"", ""},        {"f", "Zg=="},        {"fo", "Zm8="},
                 {"foo", "Zm9v"}, {"foob", "Zm9vYg=="}, {"foobar", "Zm9vYmFy"}};
    for (const auto& c : cases) {
        EXPECT_EQ(EncodeBase64(AsBytes(c.plain)), c.text);
        EXPECT_EQ(decoded(c.text), c.plain);
    }
    EXPECT_EQ(EncodeBase64Url(kit::FromHex("fbff")), "-_8");
}

TEST(Base64, Refused) {
    for (const char* text : {"Z", "Zg", "Zg=", "Zg===", "Zm9=v", "Zm9-", "Zm 9v", "===="}) {
        EXPECT_EQ(decoded(text), "refused") << text;
    }
    EXPECT_EQ(decoded("Zm\r\n9v\n"), "foo");
}

}  // namespace
}  // namespace tarnwel
