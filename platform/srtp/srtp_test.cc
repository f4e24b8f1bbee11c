#include "platform/srtp/srtp.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::srtp {
namespace {

// The keys of RFC 3711, appendix B.3.
const Bytes key = kit::FromHex("e1f97a0d3e018be0d64fa32c06de4139");
const Bytes salt = kit::FromHex("0ec675ad498afeebb6960b3aabe6");

Bytes packet(uint16_t sequence, std::string_view payload = "abab") {
    return kit::FromHex(Format("8060 {:04x} 00000000 cafebabe {}", sequence, payload));
}

TEST(Srtp, EverySuiteCarriesPacketsAndRefusesForgedAndRepeatedOnes) {
    const Bytes secret(32, 7);
    for (const auto suite : {Suite::Aes128Sha1_80, Suite::Aes256Sha1_80, Suite::Aes128Gcm}) {
        const Keys keys{suite, ByteView(secret).first(KeySize(suite)),
                        ByteView(salt).first(SaltSize(suite))};
        auto sender = *Sender::New(keys);
        auto receiver = *Receiver::New(keys);
        auto sealed = packet(1);
        ASSERT_TRUE(sender.Protect(sealed));
        auto forged = sealed;
        forged[12] ^= 1;
        auto repeated = sealed;
        EXPECT_FALSE(receiver.Unprotect(forged));
        EXPECT_EQ(Copy(receiver.Unprotect(sealed).value()), packet(1));
        EXPECT_FALSE(receiver.Unprotect(repeated));
        EXPECT_FALSE(receiver.Unprotect(std::span(repeated).first(3)));

        auto report = kit::FromHex("80c90001 cafebabe");
        ASSERT_TRUE(sender.ProtectRTCP(report));
        EXPECT_EQ(Hex(receiver.UnprotectRTCP(report).value()), "80c90001cafebabe");
    }
    EXPECT_FALSE(Sender::New({Suite::Aes256Sha1_80, key, salt}));
    EXPECT_FALSE(Receiver::New({Suite::Aes128Sha1_80, key, {}}));
}

TEST(Srtp, ANumberIsNeverUsedForTwoContents) {
    auto sender = *Sender::New({Suite::Aes128Sha1_80, key, salt});
    const struct {
        uint16_t sequence;
        const char* payload;
        bool leaves;
    } steps[] = {
        {100, "aa", true},     {100, "aa", true},    {100, "bb", false}, {99, "bb", true},
        {16'000, "aa", true},  {100, "bb", false},   {100, "aa", true},  {40'000, "aa", true},
        {16'001, "aa", false}, {65'000, "aa", true}, {100, "bb", true},
    };
    for (const auto& step : steps) {
        auto octets = packet(step.sequence, step.payload);
        EXPECT_EQ(sender.Protect(octets).has_value(), step.leaves) << step.sequence << step.payload;
    }
}

}  // namespace
}  // namespace tarnwel::srtp
