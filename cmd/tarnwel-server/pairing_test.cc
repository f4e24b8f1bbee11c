/*
 * Tests the pairing output: the printed text, the page with its picture, and when a browser is
 * opened at all. The fixture's Screen appends output to Printed, notes the page's path in Opened
 * and then fails, so the tests need no desktop and see the failure message too. Show runs
 * showSetup once and gives its result as text.
 */
#include "cmd/tarnwel-server/pairing.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "base/base64.h"
#include "base/text.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel {
namespace {

struct Pairing : testing::Test {
    const setupcode::Setup Setup{20202021, 3840, "A1"};
    const kit::TemporaryFolder Folder;
    std::string Printed;
    std::string Opened;
    screen Screen{[this](std::string_view text) { Printed += text; }, false, true,
                  [this](const std::string& path) -> Result<void> {
                      Opened = path;
                      return Error("no desktop");
                  }};

    std::string Show(size_t fabrics, bool open) {
        // Opened isn't cleared here, so at the end of a test it tells about all the calls
        // together.
        Printed.clear();
        return kit::Show(showSetup(Screen, Setup, "Ann & Bob's", Folder.Path(), fabrics, open));
    }
};

TEST_F(Pairing, PrintsTheNextSteps) {
    const struct {
        size_t fabrics;
        const char* want;
    } cases[] = {
        {0,
         "\nIn the Home app, tap + then Add Accessory, and scan this code. Or tap More options "
         "and type the setup code.\n"},
        {1,
         "\nPaired already, on 1 Matter fabric (one Apple home usually has two). To add it "
         "again, remove it in the Home app or run it once with -reset.\n"},
        {2,
         "\nPaired already, on 2 Matter fabrics (one Apple home usually has two). To add it "
         "again, remove it in the Home app or run it once with -reset.\n"},
    };
    // Only the beginning and the end are compared. The QR code drawn between them is left out
    // here.
    for (const auto& c : cases) {
        EXPECT_EQ(Show(c.fabrics, false), "ok");
        EXPECT_TRUE(Printed.starts_with(
            "Setup code: 3497-011-2332\nQR code text: MT:Y.K90AFN00KA0648G00\n\n"));
        EXPECT_TRUE(Printed.ends_with(c.want)) << Printed;
    }
}

TEST_F(Pairing, APageShowsTheCode) {
    // An old page that others may read: the write has to replace its rights as well as its
    // content.
    Folder.Write("pair.html", "an old one");
    ASSERT_EQ(chmod((Folder / "pair.html").c_str(), 0644), 0);
    ASSERT_EQ(Show(0, true), "ok");
    EXPECT_EQ(Opened, Folder / "pair.html");
    EXPECT_TRUE(Printed.ends_with("Couldn't open " + Opened + " in the browser: no desktop\n"));
    struct stat about {};
    ASSERT_EQ(stat(Opened.c_str(), &about), 0);
    EXPECT_EQ(about.st_mode & 0777, 0600);

    const auto page = Folder.Read("pair.html");
    EXPECT_NE(page.find("<title>Add Ann &amp; Bob&#39;s to Apple Home</title>"), page.npos) << page;
    EXPECT_NE(page.find("3497-011-2332"), page.npos);
    // The picture is the text after this prefix, up to the quote that closes the attribute.
    const std::string_view begin = "src=\"data:image/png;base64,";
    const auto picture = page.find(begin) + begin.size();
    const auto octets = DecodeBase64(page.substr(picture, page.find('"', picture) - picture));
    Folder.Write("code.png", AsText(octets.value()));
    // Needs the zbarimg tool. It decodes the picture as a camera would, which proves that the
    // image can be scanned and holds the same text as the terminal.
    const auto read =
        "LC_ALL=C zbarimg -q --raw --nodbus " + Folder / "code.png" + " > " + Folder / "read";
    EXPECT_EQ(std::system(read.c_str()), 0);
    EXPECT_EQ(Folder.Read("read"), "MT:Y.K90AFN00KA0648G00\n");
}

TEST_F(Pairing, OpensNoPageWhenPairedOrWithoutADesktop) {
    // One fabric with a desktop, then no fabric without one: each condition alone must keep the
    // browser shut.
    EXPECT_EQ(Show(1, true), "ok");
    Screen.canOpenBrowser = false;
    EXPECT_EQ(Show(0, true), "ok");
    EXPECT_EQ(Opened, "");
}

}  // namespace
}  // namespace tarnwel
