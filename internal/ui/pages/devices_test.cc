/*
 * Checks the devices page and the discovery block by requesting them by path. Each test sets up
 * its own kit::WebPage, changing its config or bridge status, then matches the answer. TextOf
 * gives the words in reading order, so one string can span several table cells, while Body holds
 * the markup, where links, attributes and escaping show.
 */
#include <gmock/gmock.h>

#include "internal/ui/pages/pages.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using discover::Status;
using kit::TextOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// Six entries cover the branches of GroupDiscovered: one goes to Found, one to Direct, one to
// Ours, two to Rest, and one is just counted in Own. Both integrations list "lamp", so the link to
// /add/first proves that the first match wins. The empty driver name in the first card must not
// catch the entry "No driver", which has no driver set.
TEST(Devices, GroupsWhatWasFoundByWhatCanBeDone) {
    kit::WebPage page;
    page.Config.Integrations = {{.ID = "first", .Drivers = {"lamp", ""}},
                                {.ID = "second", .Drivers = {"lamp"}}};
    page.Config.Discovered = [] {
        return discover::Discovery{
            .Devices = {
                {.Model = "Plug", .Status = Status::PairDirectly},
                {.Name = "<img src=x>",
                 .Addr = "fe80::1%eth0",
                 .Status = Status::NeedsAccount,
                 .Driver = "lamp"},
                {.Name = "No card", .Status = Status::CanBridge, .Driver = "fan"},
                {.Name = "No driver", .Status = Status::CanBridge},
                {.Key = "hap:1", .Name = "Myself", .Brand = "Tarnwel", .Status = Status::Bridged},
                {.Key = "ip:1", .Brand = "Acme", .Status = Status::Bridged, .Driver = "lamp"},
            }};
    };
    const auto block = page.Get("/part/discovered");
    // “Plug Plug” is one row: the device has no name, so its model stands in for it and then fills
    // the model column too. “Acme Acme” comes about in the same way from the brand.
    EXPECT_THAT(TextOf(block),
                AllOf(HasSubstr("Not scanned yet. Scan now Can add through the helper Device Maker "
                                "Address <img src=x> fe80::1%eth0 Sign in"),
                      HasSubstr("Device Maker Model Plug Plug Already in Pendrake (1) Device Maker "
                                "Address Acme Acme Nothing to do (2)"),
                      HasSubstr("can add No card can add No driver"), Not(HasSubstr("Myself")),
                      Not(HasSubstr("Nothing new"))));
    // A scanned name must reach the page as text and not as an element, and the "%" in the address
    // must become %25 to survive the query string.
    EXPECT_THAT(block.Body, AllOf(HasSubstr(R"(href="/add/first?addr=fe80%3A%3A1%25eth0")"),
                                  Not(HasSubstr("<img src=x"))));
    // The block prints nothing about own bridges, so their count has to be read from the grouped
    // view.
    EXPECT_EQ(GroupDiscovered(page.Config)->Own, 1);
}

// The Discovered callback describes a finished scan, yet the answer to the post must already poll;
// the later fetch of the part, which goes by that callback, must carry no polling attributes, and
// this is what ends the loop.
TEST(Devices, PollsOnlyWhileAScanRuns) {
    kit::WebPage page;
    int scans = 0;
    page.Config.Scan = [&] { scans++; };
    page.Config.Discovered = [&] {
        return discover::Discovery{.At = page.Config.Now(), .Devices = {{.Name = "TV"}}};
    };
    EXPECT_THAT(page.Post("/discover").Body, AllOf(HasSubstr("every 2s"), HasSubstr("Scanning…")));
    EXPECT_EQ(scans, 1);
    EXPECT_THAT(page.Get("/part/discovered").Body,
                AllOf(HasSubstr("Scanned just now."), HasSubstr("Nothing new to add."),
                      Not(HasSubstr("every"))));
}

// With neither a bridge nor a Discovered callback, both the page and a post to /discover must
// still answer with an explanation.
TEST(Devices, WithEverythingOff) {
    kit::WebPage page;
    page.Status.Bridge.reset();
    EXPECT_THAT(TextOf(page.Get("/devices")),
                AllOf(HasSubstr("The HomeKit bridge is off."), HasSubstr("None yet."),
                      HasSubstr("Discovery is off."), Not(HasSubstr("Remove devices"))));
    EXPECT_THAT(TextOf(page.Post("/discover")), HasSubstr("Discovery is off."));
}

// A camera on the bridge gets its settings link in its own row; cam:2 is only in the config, so it
// gets a separate link. Both configured cameras are called "Gate", so they have to be told apart
// by key. The slash in "alarm:a/b" becomes %2F to keep the key in one path segment.
TEST(Devices, EverySettingsPageIsLinkedOnce) {
    kit::WebPage page;
    page.Status.Bridge = {.Cameras = {{.Key = "cam:1", .Name = " gate"}},
                          .Children = {{.Name = "Shed", .Devices = {{"alarm:a/b", "Alarm"}}}}};
    page.Config.Devices = {.List = [] { return std::vector<cards::DeviceRef>{{"alarm:a/b"}}; }};
    page.Config.Cameras = {{"cam:2", "Gate"}, {"cam:1", "Gate"}};
    EXPECT_THAT(page.Get("/devices").Body,
                AllOf(HasSubstr(R"(class="gear" href="/device/alarm:a%2Fb")"),
                      HasSubstr(R"(class="gear" href="/camera/cam:1")"),
                      HasSubstr(R"("/camera/cam:2">Gate: camera settings)"),
                      Not(HasSubstr(R"("/camera/cam:1">Gate)"))));
}

// Answers has three outcomes: true, false, and left unset, which reads as “starting” rather than
// as a failure.
TEST(Devices, TellTheirState) {
    kit::WebPage page;
    page.Status.Bridge = {.Devices = {{.Name = "Lamp", .Answers = true},
                                      {.Name = "Fan", .Answers = false},
                                      {.Name = "Door"}}};
    EXPECT_THAT(TextOf(page.Get("/devices")),
                HasSubstr("Name Maker Model State Lamp ok Fan no response Door starting"));
}

// An account finds its state by driver kind and health name together: "Den" of kind "fan" stays
// “not in Home” although a "lamp" driver is also called "Den". With several health names, one
// failing driver is enough for “no response”, as with "Hall" and "Attic". Three TVs share the name
// "LG" but there are two drivers, which are matched in order, leaving the third TV without one.
TEST(Devices, EachAccountHasItsStateAndItsOwnWayOut) {
    using enum health::State;
    kit::WebPage page;
    page.Config.Accounts = [] {
        return std::vector<cards::Account>{
            {"Lamp", "Den", "", {"Den"}, "lamp", "lamp:0:1&2"},
            {.Kind = "Cloud", .Name = "ann", .Health = {"Hall", "Attic"}, .Driver = "cloud"},
            {"Fan", "Den", "", {"Den"}, "fan"},
            {"TV", "LG", "10.0.0.7", {"LG"}, "tv"},
            {"TV", "LG", "10.0.0.8", {"LG"}, "tv"},
            {"TV", "LG", "10.0.0.9", {"LG"}, "tv"}};
    };
    page.Status.Bridge = {.Drivers = {{.Name = "Den", .Kind = "lamp", .State = OK},
                                      {.Name = "Hall", .Kind = "cloud", .State = NoResponse},
                                      {.Name = "Attic", .Kind = "cloud", .State = OK},
                                      {.Name = "LG", .Kind = "tv", .State = NoResponse},
                                      {.Name = "LG", .Kind = "tv", .State = OK}}};
    const auto devices = page.Get("/devices");
    EXPECT_THAT(TextOf(devices), HasSubstr("Lamp Den ok Remove : Lamp Den Cloud ann no response "
                                           "Fan Den not in Home TV LG 10.0.0.7 no response "
                                           "TV LG 10.0.0.8 ok TV LG 10.0.0.9 not in Home "
                                           "Add a device Remove devices"));
    // The removal value holds ":" and "&", so it must be escaped or the query would break off at
    // the "&".
    EXPECT_THAT(devices.Body, HasSubstr(R"(href="/add/remove?remove=lamp%3A0%3A1%262")"));
}

}  // namespace
}  // namespace tarnwel::ui::pages
