#include "homekit/hap/server.h"

#include <gtest/gtest.h>

#include "base/thread.h"
#include "base/wait.h"
#include "homekit/hap/makers.h"
#include "platform/files/files.h"
#include "tests/homekit/controller.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"

namespace tarnwel::hap {
namespace {

using homekit::Controller;
using namespace std::chrono_literals;

constexpr const char* code = "031-45-154";

// A lamp behind an accessory server, reached through memory.
class HapServer : public testing::Test {
protected:
    HapServer() {
        server->Code = code;
        server->SetupID = "7OSX";
        server->Name = "Lamp";
        server->Log = [this](const std::string& line) {
            {
                const MutexLock lock(mutex);
                lines.push_back(line);
            }
            if (whenLogged) whenLogged(line);
        };
        server->Changed = [this] { changes++; };
        const auto service = std::make_shared<Service>();
        service->Type = "43";
        service->Chars = {on, level};
        lamp->AID = 1;
        lamp->Services = {NewInfo({"Lamp", "", "", "", "", [this] { blinks++; }}), service};
        lamp->Number();
        EXPECT_TRUE(server->SetAccessories({lamp}));
    }

    std::unique_ptr<Stream> dial() {
        auto [ours, theirs] = kit::MemoryStream::Pair();
        server->ServeConn(std::move(theirs));
        return std::move(ours);
    }

    void join(Controller& phone) {
        phone.Connect(dial());
        ASSERT_EQ(phone.PairVerify(), "ok");
    }

    // Pairs the first controller; others come in by the store, as an administrator adds them.
    void pairAndJoin(Controller& phone) {
        phone.Connect(dial());
        ASSERT_EQ(phone.PairSetup(code), "ok");
        ASSERT_EQ(phone.PairVerify(), "ok");
    }

    // The same, and wants to hear of the level.
    void pairAndListen(Controller& phone) {
        pairAndJoin(phone);
        EXPECT_EQ(phone.Ask("PUT", "/characteristics",
                            R"({"characteristics":[{"aid":1,"iid":10,"ev":true}]})"),
                  "204");
    }

    std::string log() {
        const MutexLock lock(mutex);
        return ListText(lines);
    }

    kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const std::shared_ptr<Store> store = *OpenFileStore(folder / "hap.json", clock);
    const AccessoryPtr lamp = std::make_shared<Accessory>();
    const CharacteristicPtr on = On();             // 1.9
    const CharacteristicPtr level = Brightness();  // 1.10
    std::atomic<int> changes = 0;
    std::atomic<int> blinks = 0;
    Mutex mutex;
    std::vector<std::string> lines GUARDED_BY(mutex);
    std::function<void(const std::string& line)> whenLogged;
    std::unique_ptr<Server> server = std::make_unique<Server>(store, clock);
};

TEST_F(HapServer, OnlyPairedControllersAreServed) {
    Controller phone("phone");
    phone.Connect(dial());
    EXPECT_EQ(phone.Ask("GET", "/accessories"), "470 {\"status\":-70401}");
    EXPECT_EQ(phone.PairVerify(), "4: 2");
    EXPECT_EQ(phone.Ask("POST", "/identify"), "204");
    EXPECT_EQ(blinks, 1);
    EXPECT_EQ(phone.PairSetup("031-45-155"), "4: 2");
    EXPECT_EQ(phone.PairSetup(code), "ok");
    EXPECT_EQ(phone.Ask("POST", "/identify"), "400 {\"status\":-70401}");
    EXPECT_EQ(phone.PairSetup(code), "2: 6");
    EXPECT_EQ(phone.PairVerify(), "ok");
    EXPECT_EQ(phone.Ask("POST", "/pair-verify"), "400");
    EXPECT_EQ(phone.Ask("GET", "/nothing"), "404");
    EXPECT_EQ(changes, 2) << "the first accessories, and the pairing";
    EXPECT_EQ(
        log(),
        "[hap: pair setup with a wrong code hap: paired with controller phone hap: controller "
        "phone connected]");
    EXPECT_EQ(ListText(server->TXT()).substr(0, 11), "[c#=1 ff=0 ");
}

TEST_F(HapServer, PairSetupIsForOneAtATime) {
    const Bytes first = kit::FromHex("000100 060101");
    Controller holder("holder");
    Controller other("other");
    holder.Connect(dial());
    other.Connect(dial());
    const auto answer = holder.Exchange("/pair-setup", first);
    ASSERT_EQ(answer.size(), 3U);
    EXPECT_EQ(answer[2].Value.size(), 384U);
    EXPECT_EQ(other.PairSetup(code), "2: 7");
    clock.Advance(10min);  // in silence
    EXPECT_EQ(other.PairSetup(code), "ok");
    EXPECT_EQ(holder.Ask("POST", "/pair-setup", AsText(first)).substr(0, 4), "200 ")
        << "refused as paired, not served on";
    EXPECT_EQ(server->Store->Pairings().size(), 1U);
}

TEST_F(HapServer, ReadsAndWrites) {
    Controller phone("phone");
    pairAndJoin(phone);
    level->OnWriteValue = [](const Value& value) -> Result<Value> {
        if (value == Value(13)) return Wrap("lamp", Fail(Status::Busy));
        if (value == Value(14)) return Error("lamp: no answer");
        return Value(value.WholeOr() + 1);
    };
    const auto write = [](const char* item) {
        return Format("{{\"characteristics\":[{}]}}", item);
    };
    const struct {
        const char* method;
        const char* target;
        std::string body;
        const char* want;
    } cases[] = {
        {"GET", "/characteristics?id=1.10", "",
         R"(200 {"characteristics":[{"aid":1,"iid":10,"value":100}]})"},
        {"GET", "/characteristics?id=1.10,1.11", "",
         R"(207 {"characteristics":[{"aid":1,"iid":10,"value":100,"status":0},{"aid":1,"iid":11,"status":-70409}]})"},
        {"GET", "/characteristics?id=1.2", "",
         R"(207 {"characteristics":[{"aid":1,"iid":2,"status":-70405}]})"},
        {"GET", "/characteristics?id=1.10,x.1", "", R"(400 {"status":-70410})"},
        {"GET", "/characteristics?id=1.10&meta=1&ev=1", "",
         R"(200 {"characteristics":[{"aid":1,"iid":10,"format":"int","value":100,"unit":"percentage","minValue":0,"maxValue":100,"minStep":1,"ev":false}]})"},
        {"PUT", "/characteristics", write(R"({"aid":1,"iid":10,"value":40})"), "204"},
        {"GET", "/characteristics?id=1.10", "",
         R"(200 {"characteristics":[{"aid":1,"iid":10,"value":41}]})"},
        {"PUT", "/characteristics", write(R"({"aid":1,"iid":10,"value":13})"),
         R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70403}]})"},
        {"PUT", "/characteristics",
         write(R"({"aid":1,"iid":10,"value":14},{"aid":1,"iid":9,"value":1})"),
         R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70402},{"aid":1,"iid":9,"status":0}]})"},
        {"PUT", "/characteristics", write(R"({"aid":1,"iid":10,"value":1e300})"),
         R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70410}]})"},
        {"PUT", "/characteristics", write(R"({"aid":1,"iid":4,"value":"x","ev":true})"),
         R"(207 {"characteristics":[{"aid":1,"iid":4,"status":-70406}]})"},
        {"PUT", "/characteristics", write(""), R"(400 {"status":-70410})"},
        {"PUT", "/characteristics", "{", R"(400 {"status":-70410})"},
        {"PUT", "/prepare", "{}", R"(200 {"status":0})"},
        {"POST", "/resource", R"({"resource-type":"image"})", R"(404 {"status":-70407})"},
    };
    for (const auto& c : cases) EXPECT_EQ(phone.Ask(c.method, c.target, c.body), c.want) << c.body;
    lamp->SetReachable(false);
    EXPECT_EQ(
        phone.Ask("GET", "/characteristics?id=1.10,1.5"),
        R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70402},{"aid":1,"iid":5,"value":"Lamp","status":0}]})");
}

TEST_F(HapServer, EveryoneButTheWriterHearsOfAWrite) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    ASSERT_TRUE(store->AddPairing({"tablet", tablet.PublicKey(), false}));
    join(tablet);
    const char* subscribe = R"({"characteristics":[{"aid":1,"iid":9,"ev":true}]})";
    EXPECT_EQ(phone.Ask("PUT", "/characteristics", subscribe), "204");
    EXPECT_EQ(tablet.Ask("PUT", "/characteristics", subscribe), "204");
    EXPECT_EQ(phone.Ask("PUT", "/characteristics",
                        R"({"characteristics":[{"aid":1,"iid":9,"value":true}]})"),
              "204");
    EXPECT_EQ(tablet.Event(), R"({"characteristics":[{"aid":1,"iid":9,"value":true}]})");
    on->SetValue(false);
    EXPECT_EQ(phone.Event(), R"({"characteristics":[{"aid":1,"iid":9,"value":false}]})")
        << "the first that the writer hears is the driver's change";
}

TEST_F(HapServer, RemovedControllersAreCutOff) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    const Bytes add = tlv8::Encode({tlv8::Byte(6, 1),
                                    tlv8::Byte(0, 3),
                                    {1, AsBytes("tablet")},
                                    {3, tablet.PublicKey()},
                                    tlv8::Byte(11, 0)});
    EXPECT_EQ(phone.Exchange("/pairings", add).size(), 1U);
    join(tablet);
    EXPECT_EQ(tablet.Exchange("/pairings", add).size(), 2U) << "no administrator";
    const Bytes removeAll =
        tlv8::Encode({tlv8::Byte(6, 1), tlv8::Byte(0, 4), {1, AsBytes("phone")}});
    EXPECT_EQ(phone.Exchange("/pairings", removeAll).size(), 1U) << "its own answer still leaves";
    EXPECT_EQ(phone.Ask("GET", "/accessories"), "closed");
    EXPECT_EQ(tablet.Ask("GET", "/accessories"), "closed") << "no administrator is left";
    EXPECT_FALSE(server->Paired());
}

TEST_F(HapServer, ASilentReaderLosesEventsAndDelaysNobody) {
    Controller phone("phone");
    pairAndListen(phone);
    for (int i = 0; i < 100'000 && log().find("dropped") == std::string::npos; i++) {
        level->SetValue(i % 100);
    }
    EXPECT_NE(log().find("hap: event for 1.10 dropped: the controller is not reading"),
              std::string::npos);
}

TEST_F(HapServer, StrangersMakeRoom) {
    Controller phone("phone");
    pairAndJoin(phone);
    std::vector<std::unique_ptr<Stream>> strangers;
    for (int i = 0; i < 150; i++) strangers.push_back(dial());
    uint8_t octet = 0;
    EXPECT_EQ(kit::Show(strangers.front()->Read(phone.Life(), {&octet, 1})), "end of input");
    EXPECT_EQ(phone.Ask("PUT", "/prepare"), R"(200 {"status":0})");
    EXPECT_EQ(phone.PairSetup(code), "2: 6");
}

TEST_F(HapServer, GoesOnWithoutThreads) {
    SetThreadStacks(size_t{1} << 46);  // more than there is
    const auto link = dial();
    SetThreadStacks(size_t{8} << 20);
    uint8_t octet = 0;
    const Scope patience(Context::Root(clock));
    EXPECT_EQ(kit::Show(link->Read(patience, {&octet, 1})), "end of input");
    EXPECT_NE(log().find("hap: no thread for a connection"), std::string::npos);
    Controller phone("phone");
    pairAndJoin(phone);
}

// Two threads that change a value at once must not leave Home with the older one.
TEST_F(HapServer, TheLastEventTellsTheLastValue) {
    Controller phone("phone");
    pairAndListen(phone);
    for (int i = 1; i < 200; i++) {
        {
            const Thread poll("poll", [&] { level->SetValue(1000 + i); });
            level->SetValue(-i);
        }
        phone.Event();
        ASSERT_EQ(phone.Event(),
                  Format(R"({{"characteristics":[{{"aid":1,"iid":10,"value":{}}}]}})",
                         level->Value().WholeOr()));
    }
}

// Whoever has destroyed the server must hear nothing more from it.
TEST_F(HapServer, GoesWhileADriverChangesAValue) {
    Controller phone("phone");
    pairAndListen(phone);
    Signal dropped;
    std::atomic<bool> calling = false;
    std::atomic<bool> done = false;
    whenLogged = [&](const std::string&) {
        if (calling.exchange(true)) return;
        dropped.Set();
        std::this_thread::sleep_for(50ms);
        done = true;
    };
    const Thread driver("driver", [&] {
        for (int i = 0; !calling; i++) level->SetValue(i);
    });
    ASSERT_TRUE(dropped.Wait(phone.Life()));
    server.reset();
    EXPECT_TRUE(done);
}

TEST_F(HapServer, RefusesWrongAccessories) {
    const auto made = [](uint64_t aid, uint64_t firstIID, uint64_t secondIID) {
        const auto accessory = std::make_shared<Accessory>();
        const auto service = std::make_shared<Service>();
        service->IID = secondIID;
        accessory->AID = aid;
        accessory->Services = {NewInfo({})};
        accessory->Number();
        accessory->Services[0]->IID = firstIID;
        accessory->Services.push_back(service);
        return accessory;
    };
    const auto foreign = made(1, 1, 8);
    foreign->Services[1]->Linked = {std::make_shared<Service>()};
    const struct {
        std::vector<AccessoryPtr> accessories;
        const char* want;
    } cases[] = {
        {{}, "hap: 0 accessories"},
        {std::vector<AccessoryPtr>(151, lamp), "hap: 151 accessories"},
        {{made(5, 1, 8), made(5, 1, 8)}, "hap: accessory ID 5 is zero or repeated"},
        {{made(1, 2, 8)},
         "hap: accessory 1: the first service must be accessory information, IID 1"},
        {{made(1, 1, 7)}, "hap: accessory 1: service IID 7 is zero or repeated"},
        {{foreign}, "hap: accessory 1: service 8 links a service of another accessory"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(kit::Show(server->SetAccessories(c.accessories)), c.want);
    }
    EXPECT_EQ(server->ConfigNumber(), 1);
}

TEST_F(HapServer, CloseEndsConnections) {
    Controller phone("phone");
    phone.Connect(dial());
    server->Close();
    EXPECT_EQ(phone.Ask("GET", "/accessories"), "closed");
}

}  // namespace
}  // namespace tarnwel::hap
