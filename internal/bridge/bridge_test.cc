#include "internal/bridge/bridge.h"

#include <gtest/gtest.h>

#include "homekit/hap/makers.h"
#include "internal/bridge/children.h"
#include "platform/files/files.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"

namespace tarnwel::bridge {
namespace {

class BridgeTest : public testing::Test {
protected:
    std::unique_ptr<Bridge> open(const std::string& name = "Home") {
        auto opened = Bridge::Open(folder.Path(), name, clock);
        EXPECT_TRUE(opened) << opened.error();
        return std::move(*opened);
    }

    kit::TemporaryFolder folder;
    kit::FakeClock clock;
};

TEST_F(BridgeTest, IdsLastForever) {
    std::string code;
    {
        const auto bridge = open();
        code = bridge->Server->Code;
        EXPECT_EQ(bridge->AID("kasa:1"), 2U);
        EXPECT_EQ(bridge->AID("kasa:2"), 3U);
        EXPECT_EQ(bridge->AID("kasa:1"), 2U);
        EXPECT_EQ(bridge->Block("kasa:1", "light"), 1U);
        EXPECT_EQ(bridge->Block("kasa:1", "fan"), 2U);
        EXPECT_EQ(bridge->Block("kasa:2", "fan"), 1U);
        EXPECT_EQ(bridge->Setting("fade", 5), 5);
        EXPECT_TRUE(bridge->SetSetting("fade", 7));
    }
    const auto bridge = open();
    EXPECT_EQ(bridge->Server->Code, code);
    EXPECT_EQ(bridge->AID("hue:9"), 4U);
    EXPECT_EQ(bridge->AID("kasa:2"), 3U);
    EXPECT_EQ(bridge->Block("kasa:1", "fan"), 2U);
    EXPECT_EQ(bridge->Setting("fade", 5), 7);
    EXPECT_EQ(bridge->Key(4), "hue:9");
    EXPECT_EQ(bridge->Key(5), "");
}

TEST_F(BridgeTest, RepairsAnEditedRecord) {
    const struct {
        const char* text;
        bool keepsCode;
        uint64_t nextAID;
    } cases[] = {
        {R"({"code":"031-45-154","setupID":"7OSX","nextAID":0})", true, 2},
        {R"({"code":"031-45-154","setupID":"7OSX","aids":{"a:1":8},"nextAID":3})", true, 9},
        {R"({"code":"11111111","setupID":"7OSX"})", false, 2},
        {R"({"code":"111-11-111","setupID":"7OSX"})", false, 2},
    };
    for (const auto& c : cases) {
        folder.Write("bridge.json", c.text);
        const auto bridge = open();
        EXPECT_EQ(bridge->Server->Code == "031-45-154", c.keepsCode) << c.text;
        EXPECT_EQ(bridge->Server->SetupID, "7OSX") << c.text;
        EXPECT_EQ(bridge->AID("new:1"), c.nextAID) << c.text;
    }
    folder.Write("bridge.json", "[]");
    const auto refused = Bridge::Open(folder.Path(), "Home", clock);
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().Text().substr(0, 13), "bridge.json: ");
}

TEST_F(BridgeTest, NothingIsPublishedWhileAnIdIsUnsaved) {
    const auto bridge = open();
    ASSERT_TRUE(files::Remove(folder / "bridge.json"));
    ASSERT_TRUE(files::MakeFolders(folder / "bridge.json/in the way"));
    const auto lamp = std::make_shared<hap::Accessory>();
    lamp->AID = bridge->AID("kasa:1");
    lamp->Services = {hap::NewInfo({})};
    lamp->Number();
    EXPECT_EQ(lamp->AID, 2U);
    const auto refused = bridge->Publish("1.0.359", {lamp});
    ASSERT_FALSE(refused);
    EXPECT_EQ(refused.error().Text().find("bridge: saving the accessory IDs in bridge.json: "), 0U);
    EXPECT_FALSE(bridge->SetSetting("fade", 1));
    EXPECT_EQ(bridge->Setting("fade", 0), 0);

    ASSERT_TRUE(files::RemoveTree(folder / "bridge.json"));
    EXPECT_EQ(kit::Show(bridge->Publish("1.0.359", {lamp})), "ok");
    EXPECT_EQ(bridge->Server->ConfigNumber(), 1);
}

TEST_F(BridgeTest, Advertisement) {
    const auto bridge =
        open("Wohnzimmer der Familie mit dem sehr langen Namen und einem \xC3\xA4\xC3\xB6");
    const std::string name = bridge->Instance();
    EXPECT_LE(name.size(), 63U);
    EXPECT_TRUE(IsUtf8(name));
    EXPECT_EQ(bridge->Service(51826).Port, 51826);
    EXPECT_EQ(CameraDir("/b", "ring:12"), "/b/accessories/ring-12");
}

TEST(Children, Parse) {
    const std::string name65(65, 'x');
    const struct {
        std::string text;
        const char* want;  // the names, or the error after "bridges.json: "
    } cases[] = {
        {"{}", "[]"},
        {R"({"bridges":[{"name":" Up Stairs ","drivers":["hue"]},{"name":"B","port":52000,"drivers":["flo","ring"]}]})",
         "[Up Stairs B]"},
        {R"({"bridges":[{"name":" ","drivers":["hue"]}]})",
         "bridge 1: name is empty or over 64 characters"},
        {R"({"bridges":[{"name":")" + name65 + R"(","drivers":["hue"]}]})",
         "bridge 1: name is empty or over 64 characters"},
        {R"({"bridges":[{"name":"a b","drivers":["hue"]},{"name":"A-B","drivers":["flo"]}]})",
         "two bridges named \"A-B\""},
        {R"({"bridges":[{"name":"A","port":80,"drivers":["hue"]}]})",
         "A: port 80 isn't 1024 to 65535 (or 0 for any)"},
        {R"({"bridges":[{"name":"A","port":5000,"drivers":["hue"]},{"name":"B","port":5000,"drivers":["flo"]}]})",
         "two bridges on port 5000"},
        {R"({"bridges":[{"name":"A","drivers":[]}]})", "A: no drivers"},
        {R"({"bridges":[{"name":"A","drivers":["Hue"]}]})",
         "A: no driver \"Hue\" (have rainbird, vesync, flo, ring, hue, doorwatch, virtual, "
         "simplisafe)"},
        {R"({"bridges":[{"name":"A","drivers":["hue"]},{"name":"B","drivers":["hue"]}]})",
         "hue is on both A and B"},
    };
    for (const auto& c : cases) {
        const auto children = ParseChildren(c.text);
        std::vector<std::string> names;
        if (children) {
            for (const auto& child : children->Bridges) names.push_back(child.Name);
        }
        const std::string text = children ? ListText(names) : children.error().Text().substr(14);
        EXPECT_EQ(text, c.want) << c.text;
    }
    EXPECT_FALSE(ParseChildren(R"({"bridges":[{"name":"A","drivers":["hue"],"x":1}]})"));
    const kit::TemporaryFolder folder;
    EXPECT_FALSE(LoadChildren(folder.Path())->has_value());
    EXPECT_EQ(ChildDir("/b", "Up Stairs"), "/b/bridges/up-stairs");
}

}  // namespace
}  // namespace tarnwel::bridge
