/*
 * Drives an accessory server from the network side: a test plays a phone with a Controller, sends
 * requests over a stream in memory, and compares each answer, event and log line as text. The
 * fixture puts one lamp behind a server whose store is a file in a temporary folder. Its clock is
 * fake, so the server's time limits pass only when a test advances it. A test usually dials,
 * pairs, verifies and then asks, in that order, since verifying needs a pairing and the
 * characteristics need a verified session. Drivers are imitated by callbacks on the fixture's two
 * characteristics, and what those callbacks and the logs record is checked afterwards.
 */
#include "homekit/hap/server.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

#include <cmath>
#include <deque>
#include <set>
#include <stdexcept>

#include "base/thread.h"
#include "base/wait.h"
#include "homekit/hap/makers.h"
#include "tests/homekit/controller.h"
#include "tests/homekit/unwritable.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"
#include "tests/kit/stream.h"
#include "tests/kit/threads.h"

namespace tarnwel::hap {
namespace {

using homekit::Controller;
using namespace std::chrono_literals;

// Every server in the fixture gets this setup code, so tests pair with it; a wrong code is made by
// changing the last digit.
constexpr const char* code = "031-45-154";

// The accessory's end of a connection. It calls back before it writes its nth message.
class watchedStream final : public Stream {
public:
    // `nth` counts from 1. With 0 the countdown starts below zero and `before` isn't called, so it
    // may then be empty.
    watchedStream(std::unique_ptr<Stream> link, int nth, std::function<Result<void>()> before,
                  std::string peer = "memory")
        : link(std::move(link)), left(nth), before(std::move(before)), peer(std::move(peer)) {}

    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override {
        return link->Read(context, into);
    }
    Result<void> Write(const Context& context, ByteView octets) override {
        // An error from `before` ends the write here and the octets never reach the link. To the
        // server that looks like a peer that hung up just before this message; after a success the
        // message goes out as usual.
        if (--left == 0) TRY(before());
        return link->Write(context, octets);
    }
    void Close() override { link->Close(); }
    // The address that the server takes for the other end. Tests choose it to play several
    // devices, since the server shares out its places and its turns in pair-setup by address.
    std::string Peer() const override { return peer; }

private:
    const std::unique_ptr<Stream> link;
    std::atomic<int> left;
    const std::function<Result<void>()> before;
    const std::string peer;
};

// Requests, answers and events all have this shape, so it builds both what is sent and what is
// expected. The doubled braces are Format's way to write single ones.
std::string items(std::string_view list) { return Format("{{\"characteristics\":[{}]}}", list); }

// Returns the answer as text: "204" if all went well and there is nothing to tell, otherwise the
// status code followed by the body, such as "207 {...}" with one status for each item.
std::string put(Controller& phone, std::string_view list) {
    return phone.Ask("PUT", "/characteristics", items(list));
}

// A lamp behind an accessory server, connected through memory.
class HapServer : public testing::Test {
protected:
    // The callbacks are set before the accessories, so `changes` is already 1 when a test begins.
    // Number must come before SetAccessories, which refuses an IID of zero. It counts through each
    // service and then its characteristics: the information service is 1, its characteristics 2 to
    // 7, the light 8, `on` 9 and `level` 10. Many expected texts depend on these numbers, and
    // whatever a test appends to the light gets 11.
    HapServer() {
        server->Code = code;
        server->SetupID = "7OSX";
        server->Name = "Lamp";
        server->Logf = faults.Print();
        server->Trace = [this](const std::string& line) {
            log.Print()(line);
            // Runs on whatever thread the server logs from, and no lock guards `whenLogged`. Set
            // it while nothing can be logged.
            if (whenLogged) whenLogged(line);
        };
        server->Changed = [this] { changes++; };
        const auto service = std::make_shared<Service>();
        service->Type = service::Lightbulb;
        service->Chars = {on, level};
        lamp->AID = 1;
        lamp->Services = {NewInfo({"Lamp", "", "", "", "", [this] { blinks++; }}), service};
        lamp->Number();
        EXPECT_TRUE(server->SetAccessories({lamp}));
    }

    // Returns the phone's end and gives the other end to the server, which serves it on threads of
    // its own, so this doesn't wait for anything.
    std::unique_ptr<Stream> dial() {
        auto [ours, theirs] = kit::MemoryStream::Pair();
        server->ServeConn(std::move(theirs));
        return std::move(ours);
    }

    // The messages counted are those that the server writes on this one connection. In pair-setup
    // its answers are the first three, in pair-verify the first two, which is how tests pick the
    // moment for `before`.
    std::unique_ptr<Stream> dialWatched(int nth, std::function<Result<void>()> before,
                                        const std::string& peer = "memory") {
        auto [ours, theirs] = kit::MemoryStream::Pair();
        server->ServeConn(
            std::make_unique<watchedStream>(std::move(theirs), nth, std::move(before), peer));
        return std::move(ours);
    }

    std::unique_ptr<Stream> dialFrom(const std::string& peer) { return dialWatched(0, {}, peer); }

    // Opens connections that send nothing.
    std::vector<std::unique_ptr<Stream>> crowd(int count,
                                               const std::function<std::string(int)>& peer) {
        // The caller gets the phones' ends and holds them while it checks who had to make room, so
        // that a connection that ends was ended by the server.
        std::vector<std::unique_ptr<Stream>> all;
        all.reserve(count);
        for (int i = 0; i < count; i++) all.push_back(dialFrom(peer(i)));
        return all;
    }

    // The session begins only after the last answer of pair-verify, so this waits for one more.
    void join(Controller& phone) {
        // The controller must have a pairing already. A failed ASSERT here leaves only this
        // helper, not the test that called it.
        phone.Connect(dial());
        ASSERT_EQ(phone.PairVerify(), "ok");
        ASSERT_EQ(phone.Ask("GET", "/nothing"), "404");
    }

    // Pairs the first controller.
    void pairAndJoin(Controller& phone) {
        // Works only while the server has no pairing, since pair-setup is refused from then on.
        // Further controllers come in through Admit or straight through the store, and then
        // through join.
        phone.Connect(dial());
        ASSERT_EQ(phone.PairSetup(code), "ok");
        ASSERT_EQ(phone.PairVerify(), "ok");
        ASSERT_EQ(phone.Ask("GET", "/nothing"), "404");
    }

    // The same, and subscribes to the level.
    void pairAndListen(Controller& phone) {
        pairAndJoin(phone);
        // 1.10 is the level, or whatever a test has put in its place with the same IID.
        EXPECT_EQ(put(phone, R"({"aid":1,"iid":10,"ev":true})"), "204");
    }

    kit::TemporaryFolder folder;
    kit::FakeClock clock;
    const std::shared_ptr<Store> store = *OpenFileStore(folder / "hap.json", clock);
    const AccessoryPtr lamp = std::make_shared<Accessory>();
    const CharacteristicPtr on = On();             // 1.9
    const CharacteristicPtr level = Brightness();  // 1.10
    // Atomic, since the server may call back on threads of its own while the test reads the
    // counts.
    std::atomic<int> changes = 0;
    std::atomic<int> blinks = 0;
    kit::Log log;     // as with -v
    kit::Log faults;  // logged without -v too
    std::function<void(const std::string& line)> whenLogged;
    // Declared last, so it is destroyed first: its destructor waits for threads and callbacks that
    // still use the clock, the store, the logs and `whenLogged` above.
    std::unique_ptr<Server> server = std::make_unique<Server>(store, clock);
};

// All of this happens on one connection, so it also shows that a refusal doesn't end it. Identify
// is open to anyone while there is no pairing and closed afterwards; pair-setup, too, is refused
// once somebody is paired. The log is compared whole, which shows that the refused requests and
// the failed pair-verify leave no line.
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
    EXPECT_EQ(log.Text(),
              "hap: pair setup with a wrong code\n"
              "hap: paired with controller \"phone\"\n"
              "hap: controller \"phone\" connected\n");
}

TEST_F(HapServer, Advertisement) {
    // A store with a fixed id and seed, so that the record can be compared literally.
    folder.Write("other.json", R"({"id":"11:22:33:44:55:66",)"
                               R"("seed":"nWGxne/9WmC6hEr0kuwsxERJxWl7MmkZcDusAxyuf2A="})");
    Server camera(*OpenFileStore(folder / "other.json", clock), clock);
    camera.Name = "Door";
    camera.Category = 17;
    const std::string fixed = "ff=0 id=11:22:33:44:55:66 md=Door pv=1.1 s#=1";
    EXPECT_EQ(ListText(camera.TXT()), "[c#=1 " + fixed + " sf=1 ci=17]");

    camera.SetupID = "7OSX";
    ASSERT_TRUE(camera.SetAccessories({lamp}));
    // A new limit counts as a new structure and raises c# from 1 to 2, whereas a new value would
    // not. The pairing added next turns sf from 1 to 0, and sh appears because there is a SetupID
    // now.
    level->Max = 50;
    ASSERT_TRUE(camera.SetAccessories({lamp}));
    ASSERT_TRUE(camera.Store->AddPairing({"phone", {1}, true}));
    EXPECT_EQ(ListText(camera.TXT()), "[c#=2 " + fixed + " sf=0 ci=17 sh=qzwG2g==]");

    // "md=" and 251 letters make 254 octets, and "é" takes two more, which would be 256. The
    // character is left out whole, because half of it would be broken UTF-8.
    camera.Name = std::string(251, 'x') + "é";
    EXPECT_EQ(camera.TXT()[3], "md=" + std::string(251, 'x'));  // an entry has 255 octets at most
}

TEST_F(HapServer, MessagesHaveNoOtherHeaders) {
    const auto link = dial();
    const Controller patient("");
    // Writes raw text and returns the octets as they come, since a Controller would hide the
    // header lines that this test is about. The longest answer expected here fits into the 200
    // octets.
    const auto answer = [&](const std::string& request) {
        if (!link->Write(patient.Life(), AsBytes(request))) return std::string("closed");
        Bytes octets(200);
        const auto count = link->Read(patient.Life(), octets);
        return count ? std::string(AsText(octets).substr(0, *count)) : count.error().Text();
    };
    EXPECT_EQ(answer("POST /identify?x HTTP/1.1\r\n\r\n"),
              "HTTP/1.1 204 No Content\r\nContent-Length: 0\r\n\r\n");
    EXPECT_EQ(answer("POST /identify HTTP/1.1\r\nOrigin: http://stranger.test\r\n\r\n"),
              "HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\n\r\n")
        << "a page in a browser";
    // A header line of 3 KiB still gets an ordinary answer. The next one, of 5 KiB, is over the
    // limit, and the connection ends without an answer.
    EXPECT_EQ(
        answer("GET / HTTP/1.1\r\nX: " + std::string(3 << 10, 'x') + "\r\n\r\n"),
        "HTTP/1.1 470 Connection Authorization Required\r\n"
        "Content-Type: application/hap+json\r\nContent-Length: 17\r\n\r\n{\"status\":-70401}");
    EXPECT_EQ(answer("GET / HTTP/1.1\r\nX: " + std::string(5 << 10, 'x') + "\r\n\r\n"),
              "end of input");
}

TEST_F(HapServer, ALongBodyIsCutAndTheConnectionGoesOn) {
    Controller phone("phone");
    pairAndJoin(phone);
    std::string body = items(R"({"aid":1,"iid":10,"value":7})");
    // Spaces fill the valid JSON up to exactly 1 MiB, and what follows would spoil it. The 204
    // shows that the server parses only the first part. The request after it shows that the rest
    // was still read off the stream, or else it would have been taken for the next request.
    body.resize(1 << 20, ' ');
    EXPECT_EQ(phone.Ask("PUT", "/characteristics", body + "no JSON"), "204");
    EXPECT_EQ(level->Value().WholeOr(), 7);
    EXPECT_EQ(phone.Ask("PUT", "/prepare"), R"(200 {"status":0})");
}

TEST_F(HapServer, ListsItsAccessories) {
    // The list must come out whole although some values are missing. The driver that gives no
    // answer leaves the stored 0 in place, NAN has no form in JSON and so loses its "value", and
    // the characteristic of type 14 has none because it can't be read.
    const auto failing = Active();
    failing->OnRead = []() -> Result<Value> { return Error("no answer"); };
    const auto broken = CurrentTemperature();
    broken->Update(NAN);
    const auto name = ConfiguredName("\"Tür\"");
    name->MaxLen = 20;
    const auto first = std::make_shared<Service>(Service{"3E", 1});
    // The link to `first` is listed by IID, as "linked":[1]. Number then gives this service 4,
    // after the two characteristics of the first.
    const auto second = std::make_shared<Service>(Service{"110", 0, true, true, {first}});
    first->Chars = {NewInfo({})->Char("14"), name};
    second->Chars = {failing, broken, SetupDataStream({6, 1, 1})};
    lamp->Services = {first, second};
    lamp->Number();
    ASSERT_TRUE(server->SetAccessories({lamp}));

    Controller phone("phone");
    pairAndJoin(phone);
    EXPECT_EQ(
        phone.Ask("GET", "/accessories"),
        R"(200 {"accessories":[{"aid":1,"services":[{"iid":1,"type":"3E","characteristics":[)"
        R"({"iid":2,"type":"14","perms":["pw"],"format":"bool"},)"
        R"({"iid":3,"type":"E3","perms":["pr","pw","ev"],"format":"string",)"
        R"("value":"\"Tür\"","maxLen":20}]},)"
        R"({"iid":4,"type":"110","primary":true,"hidden":true,"linked":[1],"characteristics":[)"
        R"({"iid":5,"type":"B0","perms":["pr","pw","ev"],"format":"uint8","value":0,)"
        R"("minValue":0,"maxValue":1,"minStep":1,"valid-values":[0,1]},)"
        R"({"iid":6,"type":"11","perms":["pr","ev"],"format":"float","unit":"celsius",)"
        R"("minValue":-270,"maxValue":100,"minStep":0.1},)"
        R"({"iid":7,"type":"131","perms":["pr","pw","wr"],"format":"tlv8","value":"BgEB"}]}]}]})");
}

TEST_F(HapServer, OnlyAChangedStructureIsAnnounced) {
    // A different value is no different structure, so the second call neither raises the number
    // nor calls Changed.
    level->SetValue(5);
    ASSERT_TRUE(server->SetAccessories({lamp}));
    EXPECT_EQ(server->ConfigNumber(), 1);
    EXPECT_EQ(changes, 1);

    Controller phone("phone");
    pairAndListen(phone);
    const auto hue = Hue();
    // Takes over the level's IID, so the phone's subscription to 1.10 now applies to the hue. The
    // count of changes is 3 after this: the first accessories, the pairing and the new structure.
    hue->IID = level->IID;
    lamp->Services[1]->Chars = {hue};
    ASSERT_TRUE(server->SetAccessories({lamp}));
    EXPECT_EQ(server->ConfigNumber(), 2);
    EXPECT_EQ(changes, 3);
    // The first event that the phone hears is the hue's, which shows that a characteristic no
    // longer offered sends nothing.
    level->SetValue(6);  // no longer offered
    hue->SetValue(0.5);
    EXPECT_EQ(phone.Event(), items(R"({"aid":1,"iid":10,"value":0.5})"));
}

TEST_F(HapServer, PairSetupIsForOneAtATime) {
    // Two TLV items, type 0 with value 0 and type 6 with value 1: the message that opens
    // pair-setup. Three items in the answer mean that the turn was granted.
    const Bytes first = kit::FromHex("000100 060101");
    Controller holder("holder");
    Controller other("other");
    holder.Connect(dial());
    other.Connect(dial());
    const auto answer = holder.Exchange("/pair-setup", first);
    ASSERT_EQ(answer.size(), 3U);
    EXPECT_EQ(answer[2].Value.size(), 384U);
    // The turn lasts ten minutes without a message. One second before that another connection is
    // still refused; at ten minutes the holder is cut off and the other may pair. It dials again
    // in between, because a connection that just stays silent is ended after a minute.
    clock.Advance(10min - 1s);  // without a message
    other.Connect(dial());
    EXPECT_EQ(other.PairSetup(code), "2: 7");
    clock.Advance(1s);
    EXPECT_EQ(holder.Event(), "closed");
    EXPECT_EQ(other.PairSetup(code), "ok");
}

TEST_F(HapServer, PairSetupPassesFromOneDeviceToAnother) {
    // Tells whether the device got its turn: a grant has three items, a refusal fewer.
    const auto begins = [](Controller& device) {
        return device.Exchange("/pair-setup", kit::FromHex("000100 060101")).size() == 3;
    };
    Controller stranger("stranger");
    Controller third("third");
    Controller phone("phone");
    stranger.Connect(dialFrom("10.0.0.66"));
    phone.Connect(dialFrom("10.0.0.5"));
    ASSERT_TRUE(begins(stranger));
    EXPECT_EQ(phone.PairSetup(code), "2: 7");
    EXPECT_EQ(faults.Last(), "hap: 10.0.0.5 can't pair yet, since 10.0.0.66 has begun to");
    // Starting over doesn't win the stranger more time. Twice 30 s less 1 ms make a minute less 2
    // ms, and the phone is still refused; the 2 ms after the loop complete the minute, and then
    // the phone gets its turn although the stranger had restarted meanwhile.
    for (int i = 0; i < 2; i++) {
        clock.Advance(30s - 1ms);
        EXPECT_FALSE(begins(stranger)) << "this ends the pair-setup that it had";
        EXPECT_TRUE(begins(stranger));
        EXPECT_EQ(phone.PairSetup(code), "2: 7") << i;
    }
    clock.Advance(2ms);
    // The third device dials each time, since its earlier connection may have run out of time.
    const auto othersMayBegin = [&] {
        third.Connect(dialFrom("10.0.0.7"));
        return begins(stranger) || begins(third);
    };
    const auto whileItAsksWhetherToAdd = [&]() -> Result<void> {
        clock.Advance(1min - 1ms);
        EXPECT_FALSE(othersMayBegin());
        return {};
    };
    // The server's fourth message here is its second answer in the last PairSetup: one goes to
    // each call of begins, the second of which ends the turn, and one to the opening of PairSetup.
    // Just before it nearly another minute passes, on top of the two for typing, and the others
    // must still wait.
    phone.Connect(dialWatched(4, whileItAsksWhetherToAdd, "10.0.0.5"));
    ASSERT_TRUE(begins(phone));
    clock.Advance(2min - 1ms);  // its owner types the code
    EXPECT_FALSE(othersMayBegin());
    EXPECT_FALSE(begins(phone));
    EXPECT_EQ(phone.PairSetup(code), "ok");
}

TEST_F(HapServer, AStrangerHasAMinute) {
    Controller phone("phone");
    pairAndJoin(phone);
    ASSERT_EQ(phone.Ask("GET", "/nothing"), "404");
    const auto stranger = dial();
    // Both connections are silent for the same minute. Only the unverified one is ended; the
    // session has no such limit.
    clock.Advance(1min);
    uint8_t octet = 0;
    EXPECT_EQ(kit::Show(stranger->Read(phone.Life(), {&octet, 1})), "end of input");
    EXPECT_EQ(phone.Ask("GET", "/nothing"), "404");
}

// After an outage a hub goes on with the connection that it had. If we have dropped ours, it hears
// no more events.
TEST_F(HapServer, AControllersConnectionOutlastsAnOutage) {
    auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    const auto at = listener->Local();
    // Serve returns only after Close, so the Close at the end of the test is what lets this thread
    // finish.
    const Thread serving("serve", [&] { EXPECT_TRUE(server->Serve(std::move(listener))); });
    Controller phone("phone");
    // The server's socket can't be reached from here, so this asks every descriptor below 1000 and
    // takes the longest limit. For a descriptor that is no TCP socket the call fails and leaves 0,
    // which doesn't change the maximum.
    const auto silence = [&] {
        std::set<std::chrono::milliseconds> limits;
        for (int file = 0; file < 1000; file++) {
            int limit = 0;
            socklen_t size = sizeof limit;
            getsockopt(file, IPPROTO_TCP, TCP_USER_TIMEOUT, &limit, &size);
            limits.emplace(limit);
        }
        return *limits.rbegin();
    };
    phone.Connect(*net::ConnectTcp(phone.Life(), at));
    EXPECT_EQ(phone.PairSetup(code), "ok");
    // How long unacknowledged data may wait before the kernel gives the connection up: a minute
    // for a stranger, three hours once pair-verify has begun a session.
    EXPECT_EQ(silence(), 1min);
    EXPECT_EQ(phone.PairVerify(), "ok");
    EXPECT_EQ(phone.Ask("GET", "/nothing"), "404");
    EXPECT_EQ(silence(), 3h);
    server->Close();
}

TEST_F(HapServer, PairSetupIsFreeWhenItsHolderHangsUp) {
    const Bytes start = kit::FromHex("000100 060101");
    Controller holder("holder");
    // The server has already given the holder its turn when its first answer fails. The clock
    // doesn't move afterwards, so the phone can pair only if the failed write gave the turn back
    // at once.
    holder.Connect(dialWatched(1, [] { return Error(ErrClosed); }));
    EXPECT_TRUE(holder.Exchange("/pair-setup", start).empty());
    Controller phone("phone");
    pairAndJoin(phone);
}

TEST_F(HapServer, WrongCodesBlockPairingForAWhile) {
    const auto connect = [&](Controller& device, int number) {
        device.Connect(dialFrom(Format("10.0.0.{}:50000", number)));
    };
    // Opens pair-setup and sends a key without a valid proof. True means that the attempt was
    // heard and rejected; false means that pair-setup didn't even begin, as when the address is
    // blocked.
    const auto guess = [&](Controller& guesser, uint8_t key) {
        if (guesser.Exchange("/pair-setup", kit::FromHex("000100 060101")).Get(7)) return false;
        const Bytes proof = tlv8::Encode({tlv8::Byte(6, 3), tlv8::Byte(3, key)});
        return guesser.Exchange("/pair-setup", proof).Byte(7) == 2;
    };
    for (int number = 1; number <= 5; number++) {
        Controller guesser("guesser");
        connect(guesser, number);
        // The limit is 20 wrong codes for one address. After 19, a key of zero is rejected but not
        // counted, so one more real guess is still heard, and only then is even the right code
        // refused. The fifth address brings the total to 100, which blocks everybody, including
        // the owner's address, which never guessed.
        for (int i = 0; i < 19; i++) ASSERT_TRUE(guess(guesser, 7)) << number << " " << i;
        EXPECT_TRUE(guess(guesser, 0)) << "no key at all: nothing was guessed";
        EXPECT_TRUE(guess(guesser, 7));
        EXPECT_EQ(guesser.PairSetup(code), "2: 5");
    }
    EXPECT_TRUE(
        faults.Has("too many wrong setup codes, the last from 10.0.0.4: it can't pair for"));
    EXPECT_TRUE(faults.Has("the last from 10.0.0.5: nobody can pair for 5m0s")) << faults.Text();
    Controller owner("owner");
    connect(owner, 7);
    EXPECT_EQ(owner.PairSetup(code), "2: 5");
    // The block ends exactly after the five minutes that the log announced.
    clock.Advance(5min);
    connect(owner, 7);
    EXPECT_EQ(owner.PairSetup(code), "ok");
}

TEST_F(HapServer, APairingThatIsNotSavedOrNotAnsweredDoesNotCount) {
    Controller phone("phone");
    {
        // Keeps the file from being written while this block lasts, so the pairing fails at its
        // last step and must not remain in memory either.
        const homekit::Unwritable obstacle(folder / "hap.json");
        phone.Connect(dial());
        EXPECT_EQ(phone.PairSetup(code), "6: 4");
        EXPECT_TRUE(faults.Has("hap: saving the pairings: "));
    }
    // The server's third message is the last answer of pair-setup, sent when the pairing is saved
    // already. As the phone never learns of it, the pairing must be taken back: the store opened
    // afresh shows that the file has none, and the pairing that follows shows the same for the
    // running server.
    phone.Connect(dialWatched(3, [] { return Error(ErrClosed); }));
    EXPECT_EQ(phone.PairSetup(code), "closed");
    EXPECT_TRUE((*OpenFileStore(folder / "hap.json", clock))->Pairings().empty());
    pairAndJoin(phone);
}

TEST_F(HapServer, ReadsAndWrites) {
    Controller phone("phone");
    pairAndJoin(phone);
    // The driver's result replaces the written value, so 40 is read back as 41. An error that
    // carries a status keeps it even when wrapped, as 13 shows with -70403; a plain error, as for
    // 14, becomes -70402.
    level->OnWrite = [](const Value& value) -> Result<Value> {
        if (value == Value(13)) return Wrap("lamp", Fail(Status::Busy));
        if (value == Value(14)) return Error("lamp: no answer");
        return Value(value.WholeOr() + 1);
    };
    // The cases run in this order on one connection and build on each other: the 41 comes from the
    // write before it, and the `true` of 1.9 from an earlier one. Once one item fails, the whole
    // answer is a 207 and each item gets a status, the good ones 0. In the query only "1" switches
    // an option on: "meta=true" adds nothing.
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
        {"PUT", "/characteristics", items(R"({"aid":1,"iid":10,"value":40})"), "204"},
        {"GET", "/characteristics?id=1.10", "",
         R"(200 {"characteristics":[{"aid":1,"iid":10,"value":41}]})"},
        {"PUT", "/characteristics", items(R"({"aid":1,"iid":10,"value":13})"),
         R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70403}]})"},
        {"PUT", "/characteristics",
         items(R"({"aid":1,"iid":10,"value":14},{"aid":1,"iid":9,"value":1})"),
         R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70402},{"aid":1,"iid":9,"status":0}]})"},
        {"PUT", "/characteristics", items(R"({"aid":1,"iid":10,"value":1e300})"),
         R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70410}]})"},
        {"PUT", "/characteristics", items(R"({"aid":1,"iid":4,"value":"x","ev":true})"),
         R"(207 {"characteristics":[{"aid":1,"iid":4,"status":-70406}]})"},
        {"GET", "/characteristics", "", R"(400 {"status":-70410})"},
        {"GET", "/characteristics?id=1.9&type=1&perms=1&meta=true", "",
         R"(200 {"characteristics":[{"aid":1,"iid":9,"type":"25","perms":["pr","pw","ev"],"value":true}]})"},
        {"PUT", "/characteristics", items(R"({"aid":1,"iid":4,"value":"x"},{"aid":2,"iid":4})"),
         R"(207 {"characteristics":[{"aid":1,"iid":4,"status":-70404},{"aid":2,"iid":4,"status":-70409}]})"},
        {"PUT", "/characteristics", items(""), R"(400 {"status":-70410})"},
        {"PUT", "/characteristics", "{", R"(400 {"status":-70410})"},
        {"PUT", "/prepare", "{}", R"(200 {"status":0})"},
        {"POST", "/resource", R"({"resource-type":"image"})", R"(404 {"status":-70407})"},
    };
    for (const auto& c : cases) EXPECT_EQ(phone.Ask(c.method, c.target, c.body), c.want) << c.body;
    // From here on the lamp is out of reach: its level fails, but the name comes from the
    // information service, which still answers, as does identify.
    lamp->Lost();
    EXPECT_EQ(
        phone.Ask("GET", "/characteristics?id=1.10,1.5"),
        R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70402},{"aid":1,"iid":5,"value":"Lamp","status":0}]})");
    // An item can fail to write and still subscribe. The event after the next change shows it.
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":10,"value":1,"ev":true},{"aid":1,"iid":2,"value":1})"),
              "207 " + items(R"({"aid":1,"iid":10,"status":-70402},{"aid":1,"iid":2,"status":0})"));
    EXPECT_EQ(blinks, 1);
    level->SetValue(3);
    EXPECT_EQ(phone.Event(), items(R"({"aid":1,"iid":10,"value":3})")) << "subscribed all the same";
}

TEST_F(HapServer, AWriteCanBeAnswered) {
    const auto setup = SetupDataStream();
    // Gives back the controller's id and the size of the session's shared secret: "phone" and 32,
    // in base64 "cGhvbmUzMg==". An empty value gets an empty result, for which the server answers
    // 204 as if there were no result.
    setup->OnWrite = [](const Value& value, const Session& from) -> Result<Value> {
        if (value == Value("")) return Value();
        return Value(Copy(AsBytes(Format("{}{}", from.Controller, from.Shared.size()))));
    };
    // This driver returns a value too, but the level has no permission for write responses, so
    // asking for one changes nothing.
    level->OnWrite = [](const Value& value) { return value; };
    lamp->Services[1]->Chars.push_back(setup);
    lamp->Number();
    ASSERT_TRUE(server->SetAccessories({lamp}));
    Controller phone("phone");
    pairAndJoin(phone);
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":11,"value":"AA==","r":true})"),
              "207 " + items(R"({"aid":1,"iid":11,"value":"cGhvbmUzMg==","status":0})"));
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":11,"value":"AA=="})"), "204") << "not asked for";
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":11,"value":"","r":true})"), "204") << "nothing to tell";
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":10,"value":1,"r":true})"), "204") << "not offered";
}

TEST_F(HapServer, EachWriterReadsItsOwnAnswer) {
    const auto endpoints = SetupEndpoints();
    endpoints->OnWrite = [](const Value&, const Session& from) {
        return Value("for " + from.Controller);
    };
    lamp->Services[1]->Chars.push_back(endpoints);
    lamp->Number();
    ASSERT_TRUE(server->SetAccessories({lamp}));
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    ASSERT_EQ(phone.Admit(tablet, true), "ok");
    join(tablet);
    // Both write before either reads. With one value shared by all, the phone would read the
    // answer meant for the tablet.
    for (auto* each : {&phone, &tablet}) {
        EXPECT_EQ(put(*each, R"({"aid":1,"iid":11,"value":"AA=="})"), "204");
    }
    for (auto* each : {&phone, &tablet}) {
        EXPECT_EQ(each->Ask("GET", "/characteristics?id=1.11"),
                  "200 " + items(R"({"aid":1,"iid":11,"value":"for )" + each->ID + "\"}"));
    }
}

// In a scene, a lamp that answers late must not delay the others.
TEST_F(HapServer, AccessoriesAreWrittenSideBySide) {
    constexpr int count = 100;
    Controller phone("phone");
    std::vector<AccessoryPtr> lamps = {lamp};
    Signal lastIsOn;
    std::string scene;
    std::string want;
    for (int aid = 2; aid <= count; aid++) {
        auto& made = lamps.emplace_back(std::make_shared<Accessory>());
        const auto light = On();
        // Lamps 2 to 12 wait until lamp 100 has been written, so the request would get stuck if
        // one write had to end before the next began. Each of them sets the signal again to let
        // the next one through. Lamp 7 then fails, and only its own status may show that.
        light->OnWrite = [&, aid](const Value&) -> Result<void> {
            if (aid == count) lastIsOn.Set();
            if (aid > 12) return {};
            TRY(lastIsOn.Wait(phone.Life()));
            lastIsOn.Set();
            return aid == 7 ? Result<void>(Fail(Status::Busy)) : Result<void>();
        };
        made->AID = aid;
        made->Services = {NewInfo({}), NewService(service::Lightbulb, {light})};
        made->Number();
        const auto id = Format(R"({{"aid":{},"iid":{},)", aid, light->IID);
        scene += (scene.empty() ? "" : ",") + id + R"("value":true})";
        want += (want.empty() ? "" : ",") + id + Format(R"("status":{}}})", aid == 7 ? -70403 : 0);
    }
    ASSERT_TRUE(server->SetAccessories(lamps));
    pairAndJoin(phone);
    EXPECT_EQ(put(phone, scene), "207 " + items(want));
    // The signal is still set from the first round, so no lamp has to wait now. The same writes
    // must succeed, with the same answer, when no thread can be started for them.
    EXPECT_EQ(kit::WithoutThreads([&] { return put(phone, scene); }), "207 " + items(want));
}

TEST_F(HapServer, DriversAreAskedSideBySide) {
    Controller phone("phone");
    Signal levelIsAsked;
    // The switch answers only once the level has been asked. If drivers were asked one after
    // another, the first read would wait for a second that never starts.
    on->OnRead = [&]() -> Result<Value> {
        TRY(levelIsAsked.Wait(phone.Life()));
        return Value(true);
    };
    level->OnRead = [&]() -> Result<Value> {
        levelIsAsked.Set();
        return Value(40);
    };
    pairAndJoin(phone);
    EXPECT_EQ(phone.Ask("GET", "/characteristics?id=1.9,1.10"),
              "200 " + items(R"({"aid":1,"iid":9,"value":true},{"aid":1,"iid":10,"value":40})"));
    const auto all = phone.Ask("GET", "/accessories");
    EXPECT_NE(all.find(R"("value":true)"), all.npos) << all;
    EXPECT_NE(all.find(R"("value":40)"), all.npos) << all;
}

// The answer comes after the events that were sent meanwhile.
TEST_F(HapServer, AnAnswerIsNoOlderThanItsSlowestValue) {
    // Reading the switch changes the level, which comes first in the request. The answer must have
    // the new 40 and not the 100 from before: values are collected when all drivers have answered.
    on->OnRead = [&]() -> Result<Value> {
        level->SetValue(40);
        return Value(true);
    };
    Controller phone("phone");
    pairAndJoin(phone);
    EXPECT_EQ(phone.Ask("GET", "/characteristics?id=1.10,1.9"),
              "200 " + items(R"({"aid":1,"iid":10,"value":40},{"aid":1,"iid":9,"value":true})"));
}

TEST_F(HapServer, ADriverSeesTheWholeRequest) {
    std::string told;
    // Finds the level that the same request writes, wherever it stands in the list, or else the
    // stored one. So the second request, without a level, sees the 20 from the first, and in the
    // last one 999 is above the maximum and the stored 30 is used.
    const auto tell = [&](const Value& value, const Session& from) -> Result<void> {
        told += Format("{} at {}; ", value.TruthOr() ? "on" : "off",
                       from.AlsoWrites(*level).value_or(level->Value()).WholeOr());
        return {};
    };
    on->OnWrite = tell;
    Controller phone("phone");
    pairAndJoin(phone);
    put(phone, R"({"aid":1,"iid":9,"value":1},{"aid":1,"iid":10,"value":20})");
    put(phone, R"({"aid":1,"iid":9,"value":0})");
    put(phone, R"({"aid":1,"iid":10,"value":30},{"aid":1,"iid":9,"value":1})");
    put(phone, R"({"aid":1,"iid":10,"value":999},{"aid":1,"iid":9,"value":1})");
    EXPECT_EQ(told, "on at 20; off at 20; on at 30; on at 30; ");
}

// 350,000 items took 128 MB.
TEST_F(HapServer, ABodyOfEmptyItemsIsRefused) {
    Controller phone("phone");
    pairAndJoin(phone);
    const auto repeated = [](int count, const std::string& item) {
        std::string list = item;
        for (int i = 1; i < count; i++) list += "," + item;
        return list;
    };
    // Items without content are refused in such numbers, while 2,500 complete ones are still
    // served.
    EXPECT_EQ(put(phone, repeated(30'000, "{}")), R"(400 {"status":-70410})");
    EXPECT_EQ(put(phone, repeated(2'500, R"({"aid":1,"iid":10,"ev":true})")), "204");
}

TEST_F(HapServer, AValueThatTheDriverStoresDuringAWriteStays) {
    level->OnWrite = [this](const Value&) -> Result<void> {
        // The driver's own value is stored while the write of 30 is under way. Storing the 30 when
        // the callback returns would overwrite what the lamp has really done.
        level->SetValue(100);  // the lamp didn't follow
        return {};
    };
    Controller phone("phone");
    pairAndJoin(phone);
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":10,"value":30})"), "204");
    EXPECT_EQ(level->Value().WholeOr(), 100);
}

TEST_F(HapServer, ADriverThatThrowsCostsOneConnection) {
    // The exception ends only the connection that asked. It is logged as a fault, and the phone
    // can verify again with the same pairing.
    on->OnWrite = [](const Value&) -> Result<void> { throw std::out_of_range("no such lamp"); };
    Controller phone("phone");
    pairAndJoin(phone);
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":9,"value":true})"), "closed");
    EXPECT_TRUE(faults.Has("hap: crashed: no such lamp"));
    join(phone);
}

TEST_F(HapServer, Pictures) {
    server->Snapshot = [](uint64_t aid, int width, int height) -> Result<Bytes> {
        // A request without an aid means accessory 1. An empty picture counts as a failure like an
        // error does, and both give a 500 with a status.
        if (aid == 2) return Error("camera: asleep");
        return aid == 3 ? Bytes() : Copy(AsBytes(Format("{}: {}x{}", aid, width, height)));
    };
    Controller phone("phone");
    pairAndJoin(phone);
    const struct {
        const char* request;
        const char* want;
    } cases[] = {
        {R"({"resource-type":"image","image-width":640,"image-height":360})", "200 1: 640x360"},
        {R"({"resource-type":"image","aid":2})", R"(500 {"status":-70402})"},
        {R"({"resource-type":"image","aid":3})", R"(500 {"status":-70402})"},
        {R"({"resource-type":"sound"})", R"(404 {"status":-70407})"},
        {R"({"aid":"1"})", R"(400 {"status":-70410})"},
    };
    for (const auto& c : cases) EXPECT_EQ(phone.Ask("POST", "/resource", c.request), c.want);
    EXPECT_TRUE(log.Has("hap: snapshot for 2: camera: asleep"));
}

TEST_F(HapServer, AWriteIsSentToAllOtherSubscribers) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    ASSERT_TRUE(store->AddPairing({"tablet", tablet.PublicKey(), false}));
    join(tablet);
    const char* subscribe = R"({"characteristics":[{"aid":1,"iid":9,"ev":true}]})";
    EXPECT_EQ(phone.Ask("PUT", "/characteristics", subscribe), "204");
    EXPECT_EQ(tablet.Ask("PUT", "/characteristics", subscribe), "204");
    // The writer has its 204 and gets no event for its own change; the tablet does. Had the phone
    // been sent one too, its first event below would have the value true.
    EXPECT_EQ(phone.Ask("PUT", "/characteristics",
                        R"({"characteristics":[{"aid":1,"iid":9,"value":true}]})"),
              "204");
    EXPECT_EQ(tablet.Event(), R"({"characteristics":[{"aid":1,"iid":9,"value":true}]})");
    on->SetValue(false);
    EXPECT_EQ(phone.Event(), R"({"characteristics":[{"aid":1,"iid":9,"value":false}]})")
        << "the first that the writer hears is the driver's change";
}

TEST_F(HapServer, WhoWasRefusedAValueHearsItOnceItIsTold) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndListen(phone);
    ASSERT_TRUE(store->AddPairing({"tablet", tablet.PublicKey(), false}));
    join(tablet);
    EXPECT_EQ(put(tablet, R"({"aid":1,"iid":10,"ev":true})"), "204");
    // A refused read is what earns the phone an event later, even if the value turns out the same.
    // The tablet subscribes too but never reads, so it must hear changes only.
    const auto refuse = [&] {
        EXPECT_EQ(phone.Ask("GET", "/characteristics?id=1.10"),
                  R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70402}]})");
    };
    // Until the driver tells it, the level is only made up, here as 100, and reads are refused.
    // That the lamp answers again is not enough; the driver must store a level, and a second later
    // the phone hears it although 100 is no change.
    level->ComesLate = true;
    refuse();
    lamp->Lost();
    lamp->Answered();  // still without the level
    level->SetValue(100);
    clock.Advance(1s);
    EXPECT_EQ(phone.Event(), items(R"({"aid":1,"iid":10,"value":100})")) << "as it was made up";
    lamp->Lost();
    refuse();
    lamp->Answered();
    clock.Advance(1s);
    EXPECT_EQ(phone.Event(), items(R"({"aid":1,"iid":10,"value":100})")) << "as before";
    lamp->Lost();
    refuse();
    lamp->Answered();
    // The new level arrives 100 ms before the refused phone would be told. It then hears 5 as a
    // change, and the event that was due must not bring the old 100 after it: the next one is 6.
    // For the tablet 5 is the first event of all.
    clock.Advance(900ms);
    for (const int next : {5, 6}) {
        level->SetValue(next);
        for (auto* all : {&phone, &tablet}) {
            EXPECT_EQ(all->Event(), items(Format(R"({{"aid":1,"iid":10,"value":{}}})", next)))
                << "nothing from before the outage";
        }
        clock.Advance(1s);
    }

    on->ComesLate = true;
    EXPECT_EQ(put(phone, R"({"aid":1,"iid":9,"ev":true})"), "204");
    EXPECT_EQ(phone.Ask("GET", "/characteristics?id=1.9"),
              R"(207 {"characteristics":[{"aid":1,"iid":9,"status":-70402}]})");
    // A write settles a made-up value as well. The value is false before and after, so only the
    // earlier refusal makes the phone hear of it.
    EXPECT_EQ(put(tablet, R"({"aid":1,"iid":9,"value":false})"), "204");
    clock.Advance(1s);
    EXPECT_EQ(phone.Event(), items(R"({"aid":1,"iid":9,"value":false})"))
        << "written as it was made up";
}

TEST_F(HapServer, NobodyHearsAPressBecauseTheButtonIsBack) {
    const auto button = SwitchEvent();
    // With the level's IID the button gets the phone's subscription in pairAndListen.
    button->IID = level->IID;
    lamp->Services[1]->Chars = {button};
    ASSERT_TRUE(server->SetAccessories({lamp}));
    Controller phone("phone");
    pairAndListen(phone);
    lamp->Lost();
    EXPECT_EQ(phone.Ask("GET", "/characteristics?id=1.10"),
              R"(207 {"characteristics":[{"aid":1,"iid":10,"status":-70402}]})");
    lamp->Answered();
    // For another characteristic the refused phone would be told the value now. A button's value
    // is an event, so repeating it would mean a press that didn't happen; the first event heard
    // must be the real press.
    clock.Advance(1s);
    EXPECT_TRUE(Press(*lamp->Services[1], SinglePress));
    EXPECT_EQ(phone.Event(), items(R"({"aid":1,"iid":10,"value":0})"));
}

TEST_F(HapServer, RemovedControllersAreCutOff) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    EXPECT_EQ(phone.Admit(tablet, true), "ok");
    join(tablet);
    std::map<std::string, Context> views;  // the contexts of their controllers' pairings
    on->OnWrite = [&](const Value&, const Session& from) -> Result<void> {
        // Keeps the context of each pairing beyond the write, to see when the server ends it.
        views.insert_or_assign(from.Controller, from.Paired(clock));
        return {};
    };
    for (auto* each : {&phone, &tablet}) put(*each, R"({"aid":1,"iid":9,"value":true})");
    // Admitting a paired controller again changes its rank. It loses its rights as an
    // administrator, but the pairing goes on, so its context must not end yet.
    EXPECT_EQ(phone.Admit(tablet, false), "ok");
    EXPECT_EQ(tablet.Remove("phone"), "2: 2") << "no administrator any more";
    const int before = changes;
    EXPECT_FALSE(views.at("phone").Ended() || views.at("tablet").Ended());
    // Removing the last administrator removes all pairings, the tablet's included. The answer is
    // sent before the phone's connection closes, and the server is then open to pair-setup again,
    // as the last line shows.
    EXPECT_EQ(phone.Remove("phone"), "ok") << "its own answer still leaves";
    EXPECT_TRUE(views.at("phone").Ended() && views.at("tablet").Ended());
    EXPECT_EQ(phone.Ask("GET", "/accessories"), "closed");
    EXPECT_EQ(tablet.Ask("GET", "/accessories"), "closed") << "no administrator is left";
    EXPECT_TRUE(log.Text().ends_with("hap: unpaired\n"));
    EXPECT_EQ(changes, before + 1);
    pairAndJoin(tablet);
}

TEST_F(HapServer, ListingThePairingsDoesNotWaitForAChange) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    EXPECT_EQ(phone.Admit(tablet, true), "ok");
    join(tablet);
    std::optional<Context> view;
    on->OnWrite = [&](const Value&, const Session& from) -> Result<void> {
        view = from.Paired(clock);
        return {};
    };
    put(phone, R"({"aid":1,"iid":9,"value":true})");
    std::string listed;
    // Runs as the phone's pairing ends, thus in the middle of its removal. If listing needed the
    // lock that is held for such a change, the tablet would wait for the phone's request and that
    // request for the tablet. The length is given because the message contains a zero octet.
    const EndHook duringTheRemoval(*view, [&] {
        listed = tablet.Ask("POST", "/pairings", std::string_view("\6\1\1\0\1\5", 6));
    });
    EXPECT_EQ(phone.Remove("phone"), "ok");
    EXPECT_TRUE(listed.starts_with("200 ")) << listed;
}

TEST_F(HapServer, ARemovalThatIsNotSavedStillCounts) {
    Controller phone("phone");
    Controller tablet("tablet");
    pairAndJoin(phone);
    EXPECT_EQ(phone.Admit(tablet, false), "ok");
    join(tablet);
    {
        const homekit::Unwritable obstacle(folder / "hap.json");
        // The answer is an error since the file is unchanged, yet the tablet is out at once: its
        // session ends and it can't verify again. Asking again repeats the attempt to save, so it
        // fails until the file can be written.
        EXPECT_EQ(phone.Remove("tablet"), "2: 1");
        EXPECT_EQ(tablet.Ask("GET", "/accessories"), "closed");
        tablet.Connect(dial());
        EXPECT_EQ(tablet.PairVerify(), "4: 2");
        EXPECT_EQ(phone.Remove("tablet"), "2: 1");
    }
    EXPECT_EQ(phone.Remove("tablet"), "ok");
}

TEST_F(HapServer, AControllerThatIsGoneGetsNothing) {
    Controller phone("phone");
    pairAndJoin(phone);
    Controller again("phone");
    // A Controller of the same name has the same keys, so it can verify without pairing. The
    // pairing goes just before the last answer of pair-verify: the phone is told "ok", but no
    // session may follow.
    again.Connect(dialWatched(2, [&] { return store->RemovePairings({"phone"}); }));
    EXPECT_EQ(again.PairVerify(), "ok") << "removed while the last answer was on its way";
    EXPECT_EQ(again.Ask("GET", "/accessories"), "closed");
    EXPECT_EQ(phone.Admit(phone, true), "2: 2") << "nor does it come back by itself";
}

TEST_F(HapServer, AdministratorsWhoRemoveEachOtherLeaveOne) {
    Controller phone("phone");
    Controller tablet("tablet");
    for (int round = 0; round < 20; round++) {
        for (auto* admin : {&phone, &tablet}) {
            ASSERT_TRUE(store->AddPairing({admin->ID, admin->PublicKey(), true}));
            join(*admin);
        }
        {
            // Either may win, so the answers aren't compared. The loser is no administrator any
            // more when its turn comes, and its request must be refused; if both were checked
            // first and carried out afterwards, no pairing would be left. The block ends the
            // thread before the count.
            const Thread other("tablet", [&] { tablet.Remove("phone"); });
            phone.Remove("tablet");
        }
        ASSERT_EQ(store->Pairings().size(), 1U);
    }
}

// When a network is back after a power cut, a hundred doors may report at once.
TEST_F(HapServer, ASilentReaderMissesNoLastValueAndDelaysNobody) {
    Controller phone("phone");
    pairAndJoin(phone);
    auto [ours, theirs] = kit::MemoryStream::Pair(4096);  // holds some 20 events
    server->ServeConn(std::move(theirs));
    phone.Connect(std::move(ours));
    ASSERT_EQ(phone.PairVerify(), "ok");
    put(phone, R"({"aid":1,"iid":9,"ev":true},{"aid":1,"iid":10,"ev":true})");
    // The phone reads nothing, so its stream is soon full. Changes of one value replace each other
    // while they wait, which is why 1,000 of them drop nothing. Those sent with Send each count,
    // like presses, so some of them must go.
    for (int i = 0; i < 1000; i++) level->SetValue(i);
    on->SetValue(true);
    level->SetValue(7);
    EXPECT_EQ(log.Count("dropped"), 0);
    for (int i = 0; i < 100; i++) level->Send(1);  // as a button's presses
    EXPECT_TRUE(log.Has("hap: event for 1.10 dropped: the controller is not reading"));

    std::string last[2];  // of the switch, and of the level
    // Reads until the switch has been heard and the latest event of the level is 7, the last
    // stored value. The index is 1 for the level and 0 for the switch.
    for (int heard = 0; last[0].empty() || last[1] != items(R"({"aid":1,"iid":10,"value":7})");) {
        const auto event = phone.Event();
        ASSERT_LT(heard++, 300);
        last[event.find(R"("iid":10)") != event.npos] = event;
    }
    EXPECT_EQ(last[0], items(R"({"aid":1,"iid":9,"value":true})"));
}

TEST_F(HapServer, OldestStrangersMakeRoom) {
    Controller phone("phone");
    pairAndJoin(phone);
    const auto strangers = crowd(150, [](int) { return "memory"; });
    uint8_t octet = 0;
    // The first stranger has been ended to make room. The phone's session is kept although it is
    // older, and a further connection still finds a place.
    EXPECT_EQ(kit::Show(strangers.front()->Read(phone.Life(), {&octet, 1})), "end of input");
    EXPECT_EQ(phone.Ask("PUT", "/prepare"), R"(200 {"status":0})");
    join(phone);
}

TEST_F(HapServer, APairSetupKeepsItsPlace) {
    Controller phone("phone");
    phone.Connect(dial());
    ASSERT_EQ(phone.Exchange("/pair-setup", kit::FromHex("000100 060101")).Byte(6), 2);
    const auto strangers = crowd(200, [](int) { return "memory"; });  // while the code is typed
    // The reply to the second message shows that the exchange went on over the same connection,
    // although 200 others have come since.
    EXPECT_EQ(phone.Exchange("/pair-setup", kit::FromHex("060103 030107")).Byte(6), 4);
}

TEST_F(HapServer, AFloodMakesRoomAtItsOwnAddress) {
    Controller phone("phone");
    pairAndJoin(phone);
    // The phone isn't verified yet, so only its address sets it apart from the flood. The flood's
    // connections differ in the port alone and count as one address, which gives up its own places
    // first.
    phone.Connect(dialFrom("[fd00::7]:50000"));
    const auto flood = crowd(300, [](int i) { return Format("[fd00::66]:{}", 40000 + i); });
    EXPECT_EQ(phone.PairVerify(), "ok");
}

TEST_F(HapServer, OneControllerCannotHoldAllPlaces) {
    Controller phone("phone");
    pairAndJoin(phone);
    Controller guest("guest");
    ASSERT_EQ(phone.Admit(guest, false), "ok");
    // A deque, since adding to its end leaves the controllers already in it where they are.
    std::deque<Controller> copies;
    for (int i = 0; i < 130; i++) {
        auto& copy = copies.emplace_back("guest");
        // The copies have different addresses and are all verified, so only their common pairing
        // can show that they belong together. The oldest copy goes, not the phone.
        copy.Connect(dialFrom(Format("10.0.0.{}:1", i)));
        ASSERT_EQ(copy.PairVerify(), "ok") << i;
        ASSERT_EQ(copy.Ask("PUT", "/prepare"), R"(200 {"status":0})");
    }
    EXPECT_EQ(copies.front().Ask("PUT", "/prepare"), "closed");
    EXPECT_EQ(phone.Ask("PUT", "/prepare"), R"(200 {"status":0})");
    join(phone);
}

// All phones and hubs of one person have the same pairing id, and anybody can have many addresses.
TEST_F(HapServer, StrangersFromManyAddressesDisplaceNoController) {
    std::deque<Controller> devices;
    pairAndJoin(devices.emplace_back("owner"));
    for (int i = 0; i < 5; i++) join(devices.emplace_back("owner"));
    ASSERT_EQ(devices.back().Ask("GET", "/nothing"), "404");
    const auto strangers = crowd(200, [](int i) { return Format("[fd00::{}]:1", i); });
    for (auto& one : devices) EXPECT_EQ(one.Ask("PUT", "/prepare"), R"(200 {"status":0})");
}

TEST_F(HapServer, AnUnverifiedBodyIsCutAfterAFewKilobytes) {
    Controller phone("phone");
    phone.Connect(dial());
    // 8 KiB of zeros are 4,096 items of type 0 and length 0. The real message stands behind them,
    // beyond the limit for a stranger, so the server never sees it and answers with an error.
    Bytes message(8 << 10);  // empty items; each would take memory
    Append(message, tlv8::Encode({tlv8::Byte(6, 1), {3, phone.PublicKey()}}));
    EXPECT_EQ(Hex(tlv8::Encode(phone.Exchange("/pair-verify", message))), "060102070101");
}

TEST_F(HapServer, AControllersIdIsShortTextAndQuotedInTheLog) {
    // One octet over the limit of 256, and a text that isn't valid UTF-8. Both are refused in
    // pair-setup as well as when an administrator adds them.
    const std::string unfit[] = {std::string(257, 'x'), "caf\xE9"};
    for (const auto& id : unfit) {
        Controller odd(id);
        odd.Connect(dial());
        EXPECT_EQ(odd.PairSetup(code), "6: 2");
    }
    // The line break must come out escaped, or the id would look like a log line of its own.
    Controller phone("a\nhap: unpaired");
    pairAndJoin(phone);
    for (const auto& id : unfit) EXPECT_EQ(phone.Admit(Controller(id), false), "2: 1");
    EXPECT_EQ(phone.Admit(Controller(std::string(256, 'x')), false), "ok");
    EXPECT_EQ(log.Lines().at(0), R"(hap: paired with controller "a\nhap: unpaired")");
}

TEST_F(HapServer, ContinuesWithoutThreads) {
    const auto link = kit::WithoutThreads([&] { return dial(); });
    uint8_t octet = 0;
    const Scope patience(Context::Root(clock));
    EXPECT_EQ(kit::Show(link->Read(patience, {&octet, 1})), "end of input");
    // The clock stands still, so a hundred more failures add no line to the faults.
    for (int i = 0; i < 100; i++) kit::WithoutThreads([&] { return dial(); });
    EXPECT_EQ(faults.Text(), "hap: couldn't start a thread for a connection\n");
    Controller phone("phone");
    pairAndJoin(phone);
}

// If two threads change a value at once, Home must not be left with the older one.
TEST_F(HapServer, TheLastEventHasTheLastValue) {
    Controller phone("phone");
    pairAndListen(phone);
    for (int i = 1; i < 200; i++) {
        {
            // Both values are new, so the phone gets two events, in either order. The first is
            // ignored; the second must match what is stored once both threads are done.
            const Thread poll("poll", [&] { level->SetValue(1000 + i); });
            level->SetValue(-i);
        }
        phone.Event();
        ASSERT_EQ(phone.Event(),
                  Format(R"({{"characteristics":[{{"aid":1,"iid":10,"value":{}}}]}})",
                         level->Value().WholeOr()));
    }
}

// After the server is destroyed, its owner must get no more calls from it.
TEST_F(HapServer, CanBeDestroyedWhileADriverChangesAValue) {
    Controller phone("phone");
    pairAndListen(phone);
    Signal dropped;
    std::atomic<bool> calling = false;
    std::atomic<bool> done = false;
    // Holds the first line for 50 ms inside the callback and lets later ones pass, so that the
    // server is destroyed while its owner's code runs.
    whenLogged = [&](const std::string&) {
        if (calling.exchange(true)) return;
        dropped.Set();
        std::this_thread::sleep_for(50ms);
        done = true;
    };
    const Thread driver("driver", [&] {
        while (!calling) level->Send(1);
    });
    ASSERT_TRUE(dropped.Wait(phone.Life()));
    // Must return only after the callback above has ended; `done` would still be false otherwise.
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
        // Number comes before the ids under test are set, or it would replace them. The
        // information service takes 1 to 7, so 8 is free for the second service and 7 is repeated.
        accessory->Number();
        accessory->Services[0]->IID = firstIID;
        accessory->Services.push_back(service);
        return accessory;
    };
    const auto twice = made(1, 1, 8);
    twice->Services[1]->Chars = {On()};
    twice->Services[1]->Chars[0]->IID = 8;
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
        {{twice}, "hap: accessory 1: characteristic IID 8 is zero or repeated"},
        {{foreign}, "hap: accessory 1: service 8 links a service of another accessory"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(kit::Show(server->SetAccessories(c.accessories)), c.want);
    }
    // None of the refused lists has replaced the lamp or raised the number.
    EXPECT_EQ(server->ConfigNumber(), 1);
}

TEST_F(HapServer, WaitOutlastsADriversCallback) {
    Controller phone("phone");
    pairAndJoin(phone);
    Signal writing;
    std::atomic<bool> done = false;
    on->OnWrite = [&](const Value&) -> Result<void> {
        writing.Set();
        std::this_thread::sleep_for(50ms);
        done = true;
        return {};
    };
    const Thread asking("phone", [&] { put(phone, R"({"aid":1,"iid":9,"value":true})"); });
    // Makes sure that the driver's callback is running before Close. Close doesn't wait for it, so
    // only Wait can explain that `done` is true.
    ASSERT_TRUE(writing.Wait(phone.Life()));
    server->Close();
    server->Wait();
    EXPECT_TRUE(done);
}

TEST_F(HapServer, CloseEndsConnections) {
    Controller phone("phone");
    phone.Connect(dial());
    server->Close();
    EXPECT_EQ(phone.Ask("GET", "/accessories"), "closed");
}

}  // namespace
}  // namespace tarnwel::hap
