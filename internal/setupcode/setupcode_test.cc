/*
 * Checks the setup file through Load, from a known example and damaged content to eight threads
 * that start at once, and checks New with prescribed octets. The fixture gives each test a folder
 * of its own, so a test starts without a file unless it writes one.
 */
#include "internal/setupcode/setupcode.h"

#include <gtest/gtest.h>

#include <set>
#include <thread>

#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::setupcode {
namespace {

struct SetupFile : testing::Test {
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    // Initialised from Folder, which must therefore stay declared before it.
    std::string Path = Folder / "setup.json";
};

// Values from the standard's own example.
TEST_F(SetupFile, GivesItsCodes) {
    // The unknown key "later" must not prevent loading.
    Folder.Write("setup.json",
                 R"({"passcode":20202021,"discriminator":3840,"uniqueID":"A1","later":true})");
    const auto setup = Load(Path, "ignored");
    ASSERT_TRUE(setup) << setup.error();
    const auto codes = setup->Codes();
    ASSERT_TRUE(codes) << codes.error();
    EXPECT_EQ(codes->Manual, "3497-011-2332");
    EXPECT_EQ(codes->QR, "MT:Y.K90AFN00KA0648G00");
}

TEST_F(SetupFile, ADamagedOneIsNeitherUsedNorReplaced) {
    const std::string invalid =
        Path + ": not a valid setup; delete it (and pair again) to make a new one";
    const struct {
        const char* content;
        std::string want;
    } cases[] = {
        {R"({"passcode":12345678,"discriminator":1,"uniqueID":"A1"})", invalid},
        {R"({"passcode":99999999,"discriminator":1,"uniqueID":"A1"})", invalid},
        {R"({"passcode":20202021,"discriminator":4096,"uniqueID":"A1"})", invalid},
        {R"({"passcode":20202021,"discriminator":1,"uniqueID":""})", invalid},
        {R"({"passcode":20202021,"discriminator":1,"uniqueID":"12345678901234567"})", invalid},
        {"", Path + ": json: "},
    };
    for (const auto& c : cases) {
        Folder.Write("setup.json", c.content);
        const auto setup = Load(Path, "A1");
        ASSERT_FALSE(setup) << c.content;
        // Only the start is compared, as the wanted text for the JSON error leaves out its
        // details.
        EXPECT_EQ(setup.error().Text().substr(0, c.want.size()), c.want);
        EXPECT_EQ(Folder.Read("setup.json"), c.content);
    }
}

// Returns the test's octets as random ones.
struct drawn final : crypto::Random {
    explicit drawn(std::string_view digits) : octets(kit::FromHex(digits)) {}
    void Fill(std::span<uint8_t> into) override {
        for (auto& octet : into) octet = octets.at(next++);
    }

    const Bytes octets;
    size_t next = 0;
};

TEST(New, SkipsForbiddenPasscodes) {
    // 11111111 and 100000000, each with five bits below, then 123.
    drawn random("153158e0 bebc2000 00000f60 f123 0a0b0c0d0e0f");
    // The first draw is on the forbidden list and the second is above 99999998. From f123 the mask
    // keeps 0x123, which is 291, and the empty id is replaced by the last six octets.
    const auto setup = New(random, "");
    EXPECT_EQ(json::Encode(setup),
              R"({"passcode":123,"discriminator":291,"uniqueID":"0A0B0C0D0E0F"})");
}

TEST_F(SetupFile, ProgramsThatStartAtOnceMakeOnlyOne) {
    std::string texts[8];
    {
        // The block ends before the comparison, since the destructors of the threads wait for
        // them. Each thread writes its own element, so no lock is needed.
        std::vector<std::jthread> starts;
        for (auto& text : texts) {
            starts.emplace_back([&] {
                const auto setup = Load(Path, "A1B2");
                text = setup ? json::Encode(*setup) + "\n" : setup.error().Text();
            });
        }
    }
    // The set has one element only if all eight texts are equal, and equality with the file shows
    // that none kept values of its own.
    EXPECT_EQ(std::set<std::string>(std::begin(texts), std::end(texts)),
              std::set<std::string>{Folder.Read("setup.json")});
}

}  // namespace
}  // namespace tarnwel::setupcode
