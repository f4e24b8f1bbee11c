/*
 * Checks which page a device leads to, with a list made to be ambiguous: two lamps differ only in
 * model, two devices share model P2, one device is listed twice, and two camera names differ only
 * in case.
 */
#include "internal/ui/homeview/links.h"

#include <gtest/gtest.h>

#include "tests/kit/page/page.h"

namespace tarnwel::ui::homeview {
namespace {

TEST(SettingsLinks, LeadToADeviceOnlyWhenNoOtherFits) {
    kit::WebPage page;
    page.Config.Devices.emplace().List = [] {
        return std::vector<cards::DeviceRef>{{"plug:a/1", "Lamp", "Acme", "P1"},
                                             {"plug:2", "Lamp", "Acme", "P2"},
                                             {"plug:3", "Fan", "Acme", "P2"},
                                             {"plug:a/1", "Lamp", "Acme", "P1"}};
    };
    page.Config.Cameras = {{"cam:1", "Yard"}, {"cam:2", "front door"}, {"cam:3", "Front Door"}};
    page.Config.Files = {{.Name = "doors.json"}};
    // Returns the model itself, so that a case can choose the path that is offered.
    page.Config.SettingsPage = [](const std::string&, const std::string& model) { return model; };

    // "plug:9" finds nothing although its name and maker fit the fan, because a key rules out
    // likeness. The unknown model of "Fan" is dropped in the second try, which finds plug:3.
    const std::pair<cards::DeviceRef, const char*> cases[] = {
        {{"plug:a/1"}, "/device/plug:a%2F1"},
        {{"plug:9", "Fan", "Acme"}, ""},
        {{"", " lamp ", "ACME", "p2"}, "/device/plug:2"},
        {{"", "Lamp", "Acme"}, ""},
        {{"", "Fan", "Acme", "another model"}, "/device/plug:3"},
        {{"", "Renamed", "Acme", "P1"}, "/device/plug:a%2F1"},
        {{"", "Renamed", "Acme", "P2"}, ""},
        {{"", " yard "}, "/camera/cam:1"},
        {{"", "Front Door"}, ""},
        {{"cam:3", "Front Door"}, "/camera/cam:3"},
        {{"cam:4", "Yard"}, ""},
        {{"", "", "", "/files/doors.json"}, "/files/doors.json"},
        {{"", "", "", "/files/gone.json"}, ""},
    };
    // The constructor reads the lists, so the configuration must be complete by now.
    const SettingsLinks links(page.Config);
    for (const auto& [device, want] : cases) {
        EXPECT_EQ(links.For(device), want) << device.Key << device.Name << device.Model;
    }
}

}  // namespace
}  // namespace tarnwel::ui::homeview
