/*
 * Tests bridges on real files in temporary folders: what is saved and when, what a paired
 * controller sees, and how child bridges find their folders. Most tests open a bridge, change or
 * publish something, then open the folder again to see what lasted. To look from the outside,
 * `join` connects a controller over a stream in memory. An Unwritable stands for a disk that
 * fails. The last two tests cover bridges.json and the folders given to its names.
 */
#include "internal/bridge/bridge.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/join.h"
#include "base/thread.h"
#include "base/wait.h"
#include "homekit/hap/makers.h"
#include "internal/bridge/children.h"
#include "platform/files/files.h"
#include "platform/json/value.h"
#include "tests/homekit/controller.h"
#include "tests/homekit/unwritable.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::bridge {
namespace {

using homekit::Controller;

// The smallest accessory these tests publish: one information service, whose ids Number sets.
hap::AccessoryPtr plain(uint64_t aid) {
    const auto made = std::make_shared<hap::Accessory>();
    made->AID = aid;
    made->Services = {hap::NewInfo({})};
    made->Number();
    return made;
}

// The pairing goes straight into the store, so the test skips pairing by code and starts with the
// verification.
void join(Bridge& bridge, Controller& phone) {
    EXPECT_TRUE(bridge.Server->Store->AddPairing({phone.ID, phone.PublicKey(), true}));
    auto [ours, theirs] = kit::MemoryStream::Pair();
    bridge.Server->ServeConn(std::move(theirs));
    phone.Connect(std::move(ours));
    EXPECT_EQ(phone.PairVerify(), "ok");
}

// The accessories that Home finds there.
json::Value accessoriesOf(Bridge& bridge) {
    // The first four characters of the answer come before the JSON. An answer that can't be parsed
    // gives an empty value, so the caller's comparison fails instead of the helper.
    Controller phone("phone");
    join(bridge, phone);
    return json::Parse(phone.Ask("GET", "/accessories").substr(4))
        .value_or(json::Value())["accessories"];
}

// "A2@16 17=1.1.0"
std::string text(const json::Value& service) {
    std::string all = service["type"].Text() + "@" + service["iid"].Digits();
    for (const auto& one : service["characteristics"].Items()) {
        all += " " + one["iid"].Digits() + "=" + one["value"].Text();
    }
    return all;
}

class BridgeTest : public testing::Test {
protected:
    // Saving at once matters: a new bridge holds the lock on its folder until its first write, and
    // a second open() in the same test would wait for it.
    std::unique_ptr<Bridge> open(const std::string& name = "Home") {
        auto opened = Bridge::Open(folder.Path(), name, clock);
        EXPECT_TRUE(opened && (*opened)->Save());
        return std::move(*opened);
    }

    kit::TemporaryFolder folder;
    kit::FakeClock clock;
};

// The first start of the server and "bridge pin" may open it at once.
TEST(NewBridge, HasOneCodeWhenOpenedTwiceAtOnce) {
    const kit::TemporaryFolder folder;
    SystemClock clock;
    const auto open = [&] {
        const auto opened = Bridge::Open(folder / "bridge", "Den", clock).value();
        // The first opener makes the code and holds the folder until this Save. The others wait in
        // Open and then read the same code.
        EXPECT_TRUE(opened->Save());
        return opened->Server->Code + " " + opened->Server->SetupURI();
    };
    std::vector<std::string> seen(4);
    {
        // The vector has its full size before the threads start, so each can write to its own
        // element without a lock.
        std::vector<Thread> openers;
        for (auto& one : seen) openers.emplace_back("opener", [&] { one = open(); });
    }
    // One more open after the threads must find the same code and setup URI as all four.
    EXPECT_EQ(seen, std::vector(seen.size(), open()));
}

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
        // This write also stores the ids handed out above, which is why the block needs no Save
        // before the bridge goes away.
        EXPECT_TRUE(bridge->SetSetting("fade", 7));
    }
    const auto bridge = open();
    EXPECT_EQ(bridge->Server->Code, code);
    // 2 and 3 were given out before the restart, so a new device gets 4.
    EXPECT_EQ(bridge->AID("hue:9"), 4U);
    EXPECT_EQ(bridge->AID("kasa:2"), 3U);
    EXPECT_EQ(bridge->Block("kasa:1", "fan"), 2U);
    EXPECT_EQ(bridge->Setting("fade", 5), 7);
    EXPECT_EQ(bridge->Key(4), "hue:9");
    EXPECT_EQ(bridge->Key(5), "");
}

TEST_F(BridgeTest, RepairsAnEditedRecord) {
    // A nextAID of 0 is raised to 2, and one of 3 goes to 9 because id 8 is taken. The last two
    // codes are refused, one for its missing dashes and one for its repeated digit, but the setup
    // id next to them stays.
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
    // Both are valid JSON but no record. Open must refuse them and leave the file as it was,
    // rather than write a new identity over it.
    for (const char* damaged : {"[]", "null"}) {
        folder.Write("bridge.json", damaged);
        const auto refused = Bridge::Open(folder.Path(), "Home", clock);
        ASSERT_FALSE(refused);
        EXPECT_EQ(refused.error().Text().substr(0, 13), "bridge.json: ");
        EXPECT_EQ(folder.Read("bridge.json"), damaged);
    }
}

TEST_F(BridgeTest, NewIdsAreSavedOnceBeforeTheyAreShown) {
    const auto bridge = open();
    const std::string empty = folder.Read("bridge.json");
    const auto lamp = plain(bridge->AID("mqtt:1"));
    bridge->Block("mqtt:1", "light");
    EXPECT_EQ(folder.Read("bridge.json"), empty) << "a slow card is not flushed for each id";
    ASSERT_TRUE(bridge->Publish("", {lamp}));
    // A second bridge on the same folder reads what Publish saved. "fan" gets 2 only if "light"
    // was stored as 1.
    EXPECT_EQ(open()->Block("mqtt:1", "fan"), 2U);

    // The id is known by now, so Publish has nothing to save and doesn't notice that the file
    // can't be written.
    const homekit::Unwritable obstacle(folder / "bridge.json");
    EXPECT_EQ(kit::Show(bridge->Publish("", {plain(bridge->AID("mqtt:1"))})), "ok")
        << "nothing new";
}

TEST_F(BridgeTest, OnlyAccessoriesWithASavedIdAreShown) {
    const auto bridge = open();
    const auto known = plain(bridge->AID("kasa:1"));
    ASSERT_TRUE(bridge->Publish("1.0.359", {known}));
    // Optional, so that the test can remove the obstacle halfway and go on with the same bridge.
    std::optional<homekit::Unwritable> obstacle(folder / "bridge.json");
    const auto lamp = plain(bridge->AID("kasa:2"));
    EXPECT_EQ(lamp->AID, 3U);
    // The new accessory has id 3 and only 2 is on disk, so the server gets the known one alone,
    // whatever the order in the list.
    const auto unsaved = bridge->Publish("1.0.359", {lamp, known});
    ASSERT_FALSE(unsaved);
    EXPECT_TRUE(Is(unsaved.error(), hap::ErrUnsaved));
    EXPECT_EQ(unsaved.error().Text().find("bridge: saving the accessory IDs in bridge.json: "), 0U);
    EXPECT_EQ(accessoriesOf(*bridge).Items().size(), 2) << "the bridge itself and the known one";
    EXPECT_FALSE(bridge->SetSetting("fade", 1));
    // The fallback comes back, which shows that the failed write took the new value out of memory
    // too.
    EXPECT_EQ(bridge->Setting("fade", 0), 0);

    obstacle.reset();
    // The caller's accessory keeps its id after the failure, so the same object can be published
    // again.
    EXPECT_EQ(kit::Show(bridge->Publish("1.0.359", {lamp, known})), "ok");
    EXPECT_EQ(accessoriesOf(*bridge).Items().size(), 3);
    EXPECT_EQ(open()->Key(3), "kasa:2");
}

TEST_F(BridgeTest, TheRecordAsOthersReadIt) {
    // The setup id is one character short and gets replaced, while the code stays. That makes the
    // record unsaved, so open() writes it again, without the unknown "later".
    folder.Write("bridge.json", R"({"code":"031-45-154","setupID":"7OS","later":1})");
    const auto bridge = open();
    const std::string start =
        "{\n  \"code\": \"031-45-154\",\n  \"setupID\": \"" + bridge->Server->SetupID + "\",\n";
    EXPECT_EQ(bridge->Server->SetupID.size(), 4U);
    // Compared byte for byte, since the layout counts here. Settings and owner are left out while
    // they are empty, but the other maps are written as {}.
    EXPECT_EQ(folder.Read("bridge.json"),
              start + "  \"aids\": {},\n  \"nextAID\": 2,\n  \"blocks\": {}\n}\n");
    // Ids follow the order of the calls, so "b:1" gets 2 and "a:1" gets 3. In the file the names
    // are sorted.
    bridge->AID("b:1");
    bridge->AID("a:1");
    bridge->Block("a:1", "fan");
    ASSERT_TRUE(bridge->SetSetting("fade", -1));
    EXPECT_EQ(json::Encode((*json::Parse(folder.Read("bridge.json")))),
              R"({"code":"031-45-154","setupID":")" + bridge->Server->SetupID +
                  R"(","aids":{"a:1":3,"b:1":2},"nextAID":4,"blocks":{"a:1":{"fan":1}},)"
                  R"("settings":{"fade":-1}})");
}

TEST_F(BridgeTest, ListsItselfBeforeItsAccessories) {
    const auto bridge = open();
    const struct {
        const char* version;
        const char* firmware;
    } cases[] = {
        {"1.0.359", "1.0.359"}, {"v2.03.4-test", "2.3.4"}, {"1.2", "0.0.1"}, {"new", "0.0.1"}};
    for (const auto& c : cases) {
        // The accessories are handed over as 9 and 4. "149" below is the three ids in a row: the
        // bridge, then 4, then 9.
        ASSERT_TRUE(bridge->Publish(c.version, {plain(9), plain(4)}));
        const auto all = accessoriesOf(*bridge);
        EXPECT_EQ(all[size_t{0}]["aid"].Digits() + all[1]["aid"].Digits() + all[2]["aid"].Digits(),
                  "149");
        const auto& own = all[size_t{0}]["services"].Items();
        ASSERT_EQ(own.size(), 2U);
        // The information service has id 1 and its characteristics follow from 2. The first of
        // them has no value to show.
        EXPECT_EQ(text(own[0]), Format("3E@1 2= 3=Tarnwel 4=Tarnwel Bridge 5=Home 6={} 7={}",
                                       bridge->Server->Store->AccessoryID(), c.firmware));
        EXPECT_EQ(text(own[1]), "A2@16 17=1.1.0");
    }
}

TEST_F(BridgeTest, ACameraIsTheOnlyAccessory) {
    // The highest block of the first camera is 5, so its protocol service gets block 6, which
    // starts at 6 * 16 = 96. The other two hold blocks that can't be used: 0, and 2^60, which
    // times 16 no longer fits in 64 bits.
    folder.Write("bridge.json",
                 R"({"blocks":{"ring:1":{"stream":1,"microphone":5},)"
                 R"("ring:2":{"protocol":0},"ring:3":{"protocol":1152921504606846976}}})");
    const auto camera = open();
    ASSERT_TRUE(camera->PrepareAccessory("ring:1", plain(1)->Services));
    EXPECT_FALSE(files::Exists(folder / "hap.json")) << "only the next step flushes the disk";
    ASSERT_TRUE(camera->PublishAccessory());
    const auto all = accessoriesOf(*camera).Items();
    ASSERT_EQ(all.size(), 1U);
    EXPECT_EQ(text(all[0]["services"][1]), "A2@96 97=1.1.0");
    // The edited block numbers are returned as they stand, and the numbering of the service then
    // refuses them.
    for (const char* edited : {"ring:2", "ring:3"}) {
        EXPECT_EQ(kit::Show(camera->PrepareAccessory(edited, plain(1)->Services)),
                  "bridge: bad block or too many characteristics");
    }
}

TEST_F(BridgeTest, LetsADriverFinishItsWrite) {
    auto bridge = open();
    const auto lamp = plain(2);
    Signal writing;
    Controller phone("phone");
    // `ids` refers to the bridge itself. Going through the unique_ptr would fail, because reset()
    // clears the pointer before it destroys the bridge.
    lamp->Services[0]->Char(hap::characteristic::Identify)->OnWrite =
        [&, &ids = *bridge](const hap::Value&) {
            writing.Set();
            // Long enough for the main thread to start destroying the bridge while this write is
            // still running.
            std::this_thread::sleep_for(std::chrono::milliseconds(100));
            return ids.SetSetting("blinked", 1);
        };
    ASSERT_TRUE(bridge->Publish("", {lamp}));
    join(*bridge, phone);
    // Asking blocks until the write is answered, so it needs a thread of its own. Characteristic 2
    // of accessory 2 is the Identify from above.
    const Thread asking("phone", [&] {
        phone.Ask("PUT", "/characteristics",
                  R"({"characteristics":[{"aid":2,"iid":2,"value":1}]})");
    });
    ASSERT_TRUE(writing.Wait(phone.Life()));
    // The destructor has to wait for the callback, whose SetSetting still needs the record and the
    // mutex. The value read from the file afterwards proves that it got through.
    bridge.reset();
    EXPECT_EQ(open()->Setting("blinked", 0), 1);
}

TEST_F(BridgeTest, ForgetsTheHomesOfAllBridges) {
    // One of each kind: the main folder, a child bridge below it and a camera, so the walk has to
    // go down two levels.
    const std::string folders[] = {folder.Path(), folder / "bridges/den",
                                   CameraDir(folder.Path(), "cam:door")};
    // The bridge lives only for this one expression, so none is open when ForgetHomes runs.
    const auto paired = [&](const std::string& at) {
        return (*Bridge::Open(at, "Home", clock))->Server->Paired();
    };
    EXPECT_EQ(kit::Show(ForgetHomes(folder / "none", clock)), "ok");
    for (const auto& at : folders) {
        const auto opened = Bridge::Open(at, "Home", clock);
        ASSERT_TRUE(opened && (*opened)->Save());
        for (const char* phone : {"a", "b"}) {
            EXPECT_TRUE((*opened)->Server->Store->AddPairing({phone, {1}, true}));
        }
    }
    for (const auto& at : folders) EXPECT_TRUE(paired(at)) << at;
    // This store can't be read, so ForgetHomes removes the file. The folder then opens as an
    // unpaired bridge.
    folder.Write("accessories/old/hap.json", "{");
    EXPECT_EQ(kit::Show(ForgetHomes(folder.Path(), clock)), "ok");
    for (const auto& at : folders) EXPECT_FALSE(paired(at)) << at;
    EXPECT_FALSE(paired(folder / "accessories/old"));
}

TEST_F(BridgeTest, Advertisement) {
    // With a fixed accessory id, the four digits from its hash are the same in each run.
    folder.Write("hap.json", R"({"id":"11:22:33:44:55:66",)"
                             R"("seed":"nWGxne/9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A="})");
    const std::string max(56, 'x');
    // 56 letters and the two bytes of "ä" make exactly 58, so "ö" is cut. "€" has three bytes and
    // would reach 59, so it is left out whole.
    EXPECT_EQ(open(max + "äö")->Instance(), max + "ä F968");
    EXPECT_EQ(open(max + "€")->Instance(), max + " F968");
    const auto service = open()->Service(51826);
    EXPECT_EQ(service.Instance, "Home F968");
    EXPECT_EQ(service.Port, 51826);
    EXPECT_EQ(CameraDir("/b", "ring:12"), "/b/accessories/ring-12");
}

TEST(Children, Parse) {
    const std::vector<std::string> known{"flo", "ring", "hue"};
    const std::string name65(65, 'x');
    // Names are trimmed, also of wide and no-break spaces, and compared without regard to case. "a
    // b" and "A-B" may stand side by side, although their folder names differ only in case. The
    // port is checked before the drivers, as the case with neither a good port nor drivers shows.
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
         "[a b A-B]"},
        {R"({"bridges":[{"name":"　Küche\u00a0","drivers":["hue"]},{"name":"KÜCHE","drivers":["flo"]}]})",
         "two bridges named \"KÜCHE\""},
        {R"({"bridges":[{"name":"A","port":80,"drivers":["hue"]}]})",
         "A: port 80 isn't 1024 to 65535 (or 0 for any)"},
        {R"({"bridges":[{"name":"A","port":65536}]})",
         "A: port 65536 isn't 1024 to 65535 (or 0 for any)"},
        {R"({"bridges":[{"name":"A","port":5000,"drivers":["hue"]},{"name":"B","port":5000,"drivers":["flo"]}]})",
         "two bridges on port 5000"},
        {R"({"bridges":[{"name":"A","drivers":[]}]})", "A: no drivers"},
        {R"({"bridges":[{"name":"A","drivers":["Hue"]}]})",
         "A: no driver \"Hue\" (have flo, ring, hue)"},
        {R"({"bridges":[{"name":"A","drivers":["hue"]},{"name":"B","drivers":["hue"]}]})",
         "hue is on both A and B"},
    };
    for (const auto& c : cases) {
        const auto children = ParseChildren(c.text, known);
        std::vector<std::string> names;
        if (children) {
            for (const auto& child : children->Bridges) names.push_back(child.Name);
        }
        // The first 14 characters are "bridges.json: ", which the cases leave out.
        const std::string text = children ? ListText(names) : children.error().Text().substr(14);
        EXPECT_EQ(text, c.want) << c.text;
    }
    // An unknown key is an error, so a misspelt one doesn't go unnoticed.
    EXPECT_FALSE(ParseChildren(R"({"bridges":[{"name":"A","drivers":["hue"],"x":1}]})", known));
    const kit::TemporaryFolder folder;
    // A missing file is a success without a value. An empty one is an error.
    EXPECT_FALSE(LoadChildren(folder.Path(), known)->has_value());
    folder.Write("bridges.json", "");
    EXPECT_FALSE(LoadChildren(folder.Path(), known));
    folder.Write("bridges.json", R"({"bridges":[{"name":"A","drivers":["flo","hue"]}]})");
    // The first star opens the Result, the second the optional inside it.
    const Children children = **LoadChildren(folder.Path(), known);
    EXPECT_EQ(ListText(children.Bridges.at(0).Drivers), "[flo hue]");
}

TEST(Children, EachNameHasAFolderOfItsOwnForGood) {
    const kit::TemporaryFolder folder;
    SystemClock clock;
    const std::vector<std::string> known{"0", "1", "2", "3", "4", "5"};
    // Starts bridges of these names in order. Returns the device that each finds in its folder.
    const auto start = [&](const std::vector<std::string>& names) {
        // A driver may be on one bridge only, so each name takes the next one from `known`.
        size_t driver = 0;
        const auto child = [&](const std::string& name) {
            return Format(R"({{"name":"{}","drivers":["{}"]}})", name, known[driver++]);
        };
        folder.Write("bridges.json", Format(R"({{"bridges":[{}]}})", JoinTexts(names, ",", child)));
        std::vector<std::string> found;
        const auto loaded = **LoadChildren(folder.Path(), known);
        for (const auto& child : loaded.Bridges) {
            const auto bridge = Bridge::Open(child.Folder, child.Name, clock).value();
            // Asked before AID below, which would give id 2 to the bridge's own name in a new
            // folder.
            found.push_back(bridge->Key(2));
            bridge->AID(child.Name);
            bridge->KeepOwner(child.Name);
            EXPECT_TRUE(bridge->Save());
        }
        return ListText(found);
    };
    const std::string old = R"({"code":"031-45-154","setupID":"7OSX","aids":{"earlier":2}})";
    // Records without an owner. The first name that fits such a folder takes it over: "A/C" gets
    // "a-c", and "A-C" after it gets an empty folder of its own.
    for (const char* name : {"--", "a-c", "---caf--oben"}) {
        folder.Write(Format("bridges/{}/bridge.json", name), old);
    }
    EXPECT_EQ(start({"寝室", "台所", "A/C", "A-C", "../Café Oben", "Den"}),
              "[earlier  earlier  earlier ]");
    // Now the saved owners decide, not the order. "a-c" finds the folder of "A-C", as case doesn't
    // count, and "A/C" still has the old one. The last name is new and finds no device.
    EXPECT_EQ(start({"Den", "a-c", "A/C", "台所", "寝室", "浴室"}),
              "[Den A-C earlier 台所 earlier ]");
}

}  // namespace
}  // namespace tarnwel::bridge
