/*
 * Checks the tar reader and the gzip functions against small archives embedded as base64. Most tar
 * tests turn a whole archive into one line of text with `listing`, which ends in "end" or in the
 * error that stopped it, so a single comparison covers names, kinds, contents, order and outcome.
 * The gzip tests compare hex text or error text, and also pack and unpack generated data.
 */
#include <gtest/gtest.h>

#include <random>

#include "base/base64.h"
#include "platform/archive/tar.h"
#include "tests/kit/octets.h"

namespace tarnwel::archive {
namespace {

// The folder "d" with the file "a", the link "link" to it and a file with a long path, as GNU tar
// writes it in three formats.
const char* const ustar =
    "H4sIAAAAAAACA+3VTQpCIRSGYcet4u5AvalnPYJBkVT0Ay0/aVSXiCAVbr3PRGdy+PB8SavmTCHe389ier64i1saNX"
    "jVweV0jsfyZI0hH4ebiaRjl/yDc2/yD9P8fRA1GPJvbr3Keb9Q+FNJ581u22H/i3y+/61xvuz/MfL/2+d/qELX7P8x"
    "iBP6v4c66X/b//Y5fxfsaGfe/7U+VuPxr1QgAAAAAAAAAAAA8DNu+PT9TAAoAAA=";
const char* const gnu =
    "H4sIAAAAAAACA+3WSwrCMBSF4YxdRVbQpHlOXUA3UaioWFrxAS7f4swqFqEJaP9vkowyOZx70yiRnB5E7x/nYHy+uY"
    "fSaiG9yOB6vtQnKcVCNarOkn9w7kP+YZy/CVFITf7J7TZt268EFtv/dt8dMsz/GL+Y/7H0w/w3Nf1Pn/9xFmrO/W+8"
    "c5H9n0OhCrWu+m5bpRsDU/vfmJf+x+CFrMj/d/o/zzMs5D/Mf/r/Xz7331obNP//HG5UAAAAAAAAAACAv3MHIpQrrQ"
    "AoAAA=";
const char* const pax =
    "H4sIAAAAAAACA+3WTQrCMBAF4Kw9RW6Q/2Tl3qVXCKRQsWhpK/T4BlcapXWRBqLv26RQSAmvM5PAyOZ45Ix5rFG6fn"
    "h2WnFCDSngNk5+iJ/Mccjnw1UiMF8kf6v1Qv42zd9YRyhH/ptrm6677gj8qcC60+VcoP87933/F1yb2P+lR/1vn3+f"
    "Bcs5/6V12mH+V5X/0c+HxodmGN92XJv/UonX/JWSWhA615R/pYRRtPdTu8/2I+TZBleSyup/4d36/T+tf20tx/2/hB"
    "klAAAAAAAAAAAAAADwc+7GU90iACgAAA==";

Bytes fromBase64(std::string_view text) { return DecodeBase64(text).value(); }

std::string listing(TarReader reader) {
    // Indexed by the entry's kind, so the order must match the enum's.
    static constexpr const char* kinds[] = {"file", "folder", "link", "other"};
    std::string text;
    for (;;) {
        const auto entry = reader.Next();
        if (!entry) return text + entry.error().Text();
        if (!*entry) return text + "end";
        const auto content = reader.Content(100);
        if (!content) return text + content.error().Text();
        text += (*entry)->Name + " " + kinds[static_cast<size_t>((*entry)->Kind)];
        text += " '" + std::string(AsText(*content)) + "', ";
    }
}

TEST(Tar, ReadsEachFormat) {
    // The file's path has 2 + 70 + 1 + 70 = 143 characters, more than the 100 of a tar header's
    // name field, so each format must use its own way to store it.
    const std::string name(70, 'p');
    const auto want = "d/ folder '', d/a file 'hello\n', d/link link '', d/" + name +
                      "/ folder '', d/" + name + "/" + name + " file 'x', end";
    for (const auto* packed : {ustar, gnu, pax}) {
        const auto octets = fromBase64(packed);
        EXPECT_EQ(listing(TarReader(octets)), want);
    }
}

TEST(Tar, SkipsContentThatIsNotRead) {
    const auto octets = fromBase64(pax);
    TarReader reader(octets);
    size_t count = 0;
    for (auto entry = reader.Next(); entry && *entry; entry = reader.Next()) count++;
    // Two folders, two files and a link; the format's additional records for the long path must
    // not show up as entries.
    EXPECT_EQ(count, 5);
}

TEST(Tar, RefusesMoreThanItsLimits) {
    const auto octets = fromBase64(ustar);
    // One entry is allowed, so the second call of Next fails.
    EXPECT_EQ(listing(TarReader(octets, 1)), "d/ folder '', archive: too large");
    EXPECT_EQ(listing(TarReader(octets, 10, 500)),
              "d/ folder '', d/a file 'hello\n', archive: too large");

    TarReader reader(octets);
    // Steps over the folder to the file, whose six octets exceed the limit of 5.
    ASSERT_TRUE(reader.Next() && reader.Next());
    EXPECT_EQ(kit::Show(reader.Content(5)), "archive: too large");
}

TEST(Tar, ReportsACutArchiveAtEveryLength) {
    const auto octets = fromBase64(gnu);
    // Cuts within the last 20 octets are left out, so nothing is promised about them here.
    for (size_t length = 0; length < octets.size() - 20; length++) {
        const auto text = listing(TarReader(ByteView(octets).first(length)));
        EXPECT_TRUE(text.ends_with("archive: cut short")) << length << ": " << text;
    }
}

TEST(Gzip, Unpacks) {
    const struct {
        const char* name;
        std::string_view packed;
        size_t max;
        const char* want;
    } cases[] = {
        {"text", "H4sIAAAAAAACA0tMSgYAwkEkNQMAAAA=", 3, "616263"},
        {"no limit", "H4sIAAAAAAACA0tMSgYAwkEkNQMAAAA=", SIZE_MAX, "616263"},
        {"over the limit", "H4sIAAAAAAACA0tMSgYAwkEkNQMAAAA=", 2, "archive: too large"},
        {"wrong checksum", "H4sIAAAAAAACA0tMSgYAwkEkNAMAAAA=", 3, "archive: damaged"},
        {"cut short", "H4sIAAAAAAACA0tMSgYAwkEk", 3, "archive: cut short"},
        {"no gzip", "SGVsbG8=", 9, "archive: damaged"},
        {"nothing", "", 9, "archive: cut short"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(kit::Show(Gunzip(fromBase64(c.packed), c.max)), c.want) << c.name;
    }
    // A gzip file may consist of several members, whose contents must come out joined: 616263 and
    // then 64656667.
    auto joined = fromBase64("H4sIAAAAAAACA0tMSgYAwkEkNQMAAAA=");
    Append(joined, fromBase64("H4sIAAAAAAACA0tJTUsHAFmObTsEAAAA"));
    EXPECT_EQ(kit::Show(Gunzip(joined, 100)), "61626364656667");
}

TEST(Gzip, PacksAndUnpacks) {
    // The default seed gives the same noise in each run, so a failure can be repeated.
    std::minstd_rand random;
    for (const size_t size : {0U, 1U, 16384U, 200'000U}) {
        Bytes noise(size);
        for (auto& octet : noise) octet = static_cast<uint8_t>(random() >> 8);
        // The limit is the exact size, also for empty data.
        EXPECT_EQ(Gunzip(Gzip(noise), size).value(), noise) << size;
    }
    // The round trip alone would pass without any compression; this wouldn't.
    EXPECT_LT(Gzip(Bytes(200'000, 'a')).size(), 1000U);
}

}  // namespace
}  // namespace tarnwel::archive
