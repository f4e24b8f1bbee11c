/*
 * Requests the pairing page and its parts as a browser would, and checks the text, markup, headers
 * and log that come back. The tests about polling take the address from one answer, change the
 * status and then request that address, so they see what changed in between.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using kit::TextOf;
using testing::HasSubstr;
using testing::Not;

TEST(PairingPage, ShowsACodeOnlyWhenAskedAndLogsToWhom) {
    kit::WebPage page;
    page.Config.MatterCode = [] { return SetupCode{"3497-011-2332", "MT:Y.K9042C00KA0648G00"}; };
    // The second fabric has a vendor without a name and no label, to cover both fallbacks.
    page.Status.Fabrics = {{1, 0x1384, "Hill"}, {2, 0x0FAB, ""}};
    const auto text = TextOf(page.Get("/pair"));
    EXPECT_THAT(
        text,
        HasSubstr(
            "Paired: 2 Matter fabrics Fabric 1: Apple Keychain, the Home app's companion pairing, "
            "usually beside an Apple Home fabric, “Hill” Fabric 2: vendor 0x0FAB"));
    EXPECT_THAT(text, Not(HasSubstr("3497")));

    EXPECT_THAT(TextOf(page.Post("/pair/matter")),
                HasSubstr("Setup code 3497-011-2332 A home has the Matter helper already."));
    // The whole log is compared, so this also shows that opening the page logged nothing.
    EXPECT_EQ(page.Logged(), "ui: Matter helper setup code shown to 192.168.1.50\n");
    EXPECT_EQ(TextOf(page.Post("/pair/bridge")), "The HomeKit bridge is off.");
    EXPECT_EQ(TextOf(page.Post("/pair/cameras")), "No cameras on the HomeKit bridge.");
    EXPECT_EQ(page.Post("/pair/other").Status, 404);
}

TEST(PairingPage, FoldsWhatHasJustBeenPairedAndLeavesTheRestAsItIs) {
    kit::WebPage page;
    page.Status.Bridge.emplace();
    const auto poll = kit::PollOf(page.Get("/pair"));
    // The comma between the names is encoded in the address.
    EXPECT_EQ(poll, "/part/paired?waiting=matter%2Cbridge");
    EXPECT_THAT(page.Get(poll).Body, Not(HasSubstr("hx-swap-oob")));

    page.Status.Fabrics = {{1, 0x1349}};
    const auto news = page.Get(poll);
    EXPECT_EQ(kit::PollOf(news), "/part/paired?waiting=bridge");
    EXPECT_THAT(news.Body, HasSubstr(R"(id="part-matter" hx-swap-oob="true")"));
    EXPECT_THAT(TextOf(news), HasSubstr("for your automations Paired Add it again"));
    // The bridge is still unpaired, so its card is left alone, with any code that is open in it.
    EXPECT_THAT(news.Body, Not(HasSubstr("part-bridge")));
}

TEST(PairingPage, TellsTheSheetWhenACameraIsPaired) {
    kit::WebPage page;
    page.Status.Bridge = {.Paired = true, .Cameras = {{.Name = "Porch"}, {.Name = "Yard"}}};
    const auto poll = kit::PollOf(page.Get("/pair"));
    // Two cameras are awaited and two are unpaired, so there is no news.
    EXPECT_EQ(page.Get(poll).Headers.Get("HX-Trigger"), "");
    page.Status.Bridge->Cameras[1].Paired = true;
    const auto news = page.Get(poll);
    EXPECT_EQ(news.Headers.Get("HX-Trigger"), "camera-paired");
    // A new card would close the sheet while Porch is still to be paired.
    EXPECT_THAT(news.Body, Not(HasSubstr("part-cameras")));
    // The last answer awaits only one camera, so the event comes once.
    EXPECT_EQ(page.Get(kit::PollOf(news)).Headers.Get("HX-Trigger"), "");
}

TEST(PairingPage, PairedCamerasDropOffTheSheet) {
    kit::WebPage page;
    // Porch is paired. Shed is an unpaired child bridge.
    std::vector<CameraCode> cameras = {{"Porch", "X-HM://A", true},
                                       {"Shed", "X-HM://B", false, true}};
    page.Config.BridgeCode = [] { return SetupCode{"031-45-154", "X-HM://C"}; };
    // Captures by reference, so the change to Shed below reaches the page.
    page.Config.CameraCodes = [&] { return cameras; };
    // The text runs from the last step straight to Shed and on to the closing remark, which leaves
    // no room for Porch.
    EXPECT_THAT(TextOf(page.Post("/pair/cameras")),
                HasSubstr("is paired. Shed child bridge A paired"));
    cameras[1].Paired = true;
    EXPECT_THAT(TextOf(page.Post("/pair/cameras")), HasSubstr("031-45-154 Every one is paired."));
    EXPECT_THAT(TextOf(page.Post("/pair/cameras", {{"all", "1"}})),
                HasSubstr("Porch Paired Shed child bridge Paired"));
}

}  // namespace
}  // namespace tarnwel::ui::pages
