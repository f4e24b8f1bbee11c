/*
 * Drives the receiver code from outside: the add and list commands, the client by itself, and the
 * running accessory as Home reads and writes it. The clock is fake and moves only on Advance, so
 * pauses are checked to the millisecond; AwaitTimer comes first where the code must already be
 * waiting. Web answers are set by the start of a URL, and the requests are collected for the
 * checks. The control port is a real listener on the loopback address or a pair of streams in
 * memory. Since the real one has a fixed port, two tests that hold it can't run at the same time.
 */
#include "internal/drivers/denon/driver.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <memory>

#include "base/line_reader.h"
#include "base/text.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/client.h"
#include "platform/net/tcp.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"

namespace tarnwel::denon {
namespace {

using namespace std::chrono_literals;

const std::string web = "http://127.0.0.1/goform/";
// The second TUNER tests a duplicate code: it stays in the saved list, but Home gets only Radio as
// input 1 and Game as input 2. The blank in MY GAME tests escaping.
constexpr std::string_view saved =
    R"({"denon":[{"id":"d1","host":"127.0.0.1","inputs":[{"code":"TUNER","name":"Radio"},)"
    R"({"code":"TUNER","name":"Twice"},{"code":"MY GAME","name":"Game"}]}]})";
// These are the numbers in the Layout test. A service or characteristic put in before them shifts
// them.
enum iid : uint8_t { power = 33, input = 34, key = 37, mute = 49, buttons = 52, volume = 53 };

// The blanks, the asterisk and the control character must all be gone from the label, which comes
// out as "Marantz SR7".
http::Response deviceInfo(std::string_view mac) {
    return kit::Reply(
        Format("<Device_Info><BrandCode> 1 </BrandCode><ModelName> *SR7&#27;</ModelName>"
               "<MacAddress>{}</MacAddress></Device_Info>",
               mac));
}

// The driver finds the control port only while the result is held. Without it, the connection is
// refused and only the web server is left.
std::unique_ptr<net::TcpListener> controlPort() {
    return net::TcpListener::Listen({net::Address::Loopback4(), 23}).value();
}

// The receiver being added is at avr in each case. A matching MAC decides first, then the host,
// unless both MACs are known and differ. In "hardware before host", a has the host but b has the
// MAC, so b is updated. A new entry takes the MAC's digits as its ID, or a random one if there is
// no MAC or the ID is taken.
TEST(Add, WhichSavedReceiverIsTheSame) {
    const struct {
        const char *name, *saved, *mac, *want;  // "want": each ID, or "*" for a random one
    } cases[] = {
        {"moved", R"({"id":"a","host":"x","mac":"00:05:cd:12:34:56"})", "0005CD-123456", "[a]"},
        {"hardware before host",
         R"({"id":"a","host":"avr"},{"id":"b","host":"x","mac":"00:05:cd:12:34:56"})",
         "00 05 cd 12 34 56", "[a b]"},
        {"address now known", R"({"id":"a","host":"avr"})", "0005cd123456", "[a]"},
        {"address now unknown", R"({"id":"a","host":"avr","mac":"00:05:cd:00:00:01"})", "0005cd",
         "[a]"},
        {"another at its host", R"({"id":"a","host":"avr","mac":"00:05:cd:00:00:01"})",
         "0005cd123456", "[a 0005cd123456]"},
        {"both unknown", R"({"id":"a","host":"x"})", "", "[a *]"},
        {"ID taken", R"({"id":"0005cd123456","host":"x"})", "0005cd123456", "[0005cd123456 *]"},
    };
    for (const auto& c : cases) {
        kit::DriverHome home(Driver());
        home.SetAccounts(Format(R"({{"denon":[{}]}})", c.saved));
        home.Web.Answer("http://avr/goform/Deviceinfo.xml", deviceInfo(c.mac));
        home.Run({"add", "-host", "avr"});

        const auto after = Accounts.Load(home.World).value();
        std::vector<std::string> ids;
        for (const auto& account : after) {
            // The fixed IDs have one letter, so twelve characters that aren't the MAC's digits can
            // only be a random ID.
            const bool random = account.ID.size() == 12 && account.ID != "0005cd123456";
            ids.push_back(random ? "*" : account.ID);
        }
        EXPECT_EQ(ListText(ids), c.want) << c.name;
        // The entry that was added or updated is the last one in each case, so back() is the one
        // to check.
        EXPECT_EQ(after.back().Host + " " + after.back().Label(), "avr Marantz SR7") << c.name;
    }
}

// ParseDeviceInfo turns the empty document into the brand "Denon" with no model and no MAC. None
// of these may replace what is saved. The texts are compared as a whole, so `known` has to be
// written just as the store writes it.
TEST(Add, ValuesThatAreMissingThisTimeStay) {
    const std::string known =
        R"({"denon":[{"id":"d1","host":"avr","brand":"Marantz","model":"SR7",)"
        R"("mac":"00:05:cd:00:00:01"}]})";
    kit::DriverHome home(Driver());
    home.SetAccounts(known);
    home.Web.Answer("http://avr/goform/Deviceinfo.xml", kit::Reply("<Device_Info/>"));
    home.Run({"add", "-host", "avr"});
    EXPECT_EQ(home.AccountsText(), known);
}

TEST(Add, TheControlPortIsEnough) {
    kit::DriverHome home(Driver());
    home.SetAccounts(saved);
    EXPECT_EQ(home.Run({"add", "-host", "127.0.0.1"}),
              "error: no Denon or Marantz receiver answers at 127.0.0.1");

    // Nobody accepts on this listener. The system completes the connection by itself, and that is
    // enough for the receiver to count as found.
    const auto listener = controlPort();
    EXPECT_EQ(kit::CardFlow(home.Card("denon")).Submit({{"host", "127.0.0.1"}, {"name", " Den "}}),
              "found: [Den (receiver)]");
    // No name is given this time, so the earlier "Den" has to stay, and so do the ID and the
    // inputs checked below.
    EXPECT_EQ(home.Run({"add", "-host", "127.0.0.1"}),
              "saved Den at 127.0.0.1; restart the helper to bring it into Home\n");
    EXPECT_EQ(home.Run({"list"}), "Den  127.0.0.1  denon:d1\n");
    EXPECT_EQ(home.Run({}), "error: denon add or denon list");
    EXPECT_EQ(Accounts.Load(home.World).value()[0].Inputs.size(), 3);
}

TEST(Client, LeavesAPauseBetweenCommands) {
    kit::FakeClock clock;
    auto [ours, theirs] = kit::MemoryStream::Pair();
    const Client::Connection control = std::move(ours);
    Client client("", nullptr);
    // This client has no host and no web client, so its commands can only go over the stream.
    // Heard makes it use that stream.
    client.Heard(control);

    const auto context = Context::Root(clock);
    const std::pair<std::function<void()>, Duration> cases[] = {
        {[&] { EXPECT_TRUE(client.Send(context, "ZMON")); }, 1200ms},
        {[&] { EXPECT_TRUE(client.Send(context, "MVUP")); }, 60ms},
        {[&] { EXPECT_TRUE(client.Ask(context, control, "MV?")); }, 60ms},
        {[&] {  // somebody turns it on with its own remote
             // Going from standby to on needs the same 1200 ms as our own ZMON, although ParseLine
             // makes no state of PWON.
             client.Understand(context, "PWSTANDBY");
             client.Understand(context, "PWON");
         },
         1200ms},
    };
    for (const auto& [begin, pause] : cases) {
        begin();
        const auto early = context.Time().Now().Mono + pause;
        // Send blocks until the fake clock moves, so it needs its own thread. It returns the time
        // at which it got through, which must be exactly the end of the pause.
        auto next = std::async([&] {
            EXPECT_TRUE(client.Send(context, "MV30"));
            return context.Time().Now().Mono;
        });
        clock.AwaitTimer(pause);
        clock.Advance(pause);
        EXPECT_EQ(next.get(), early);
        // MV30 starts a pause of its own, which must be over before the next case begins.
        clock.Advance(60ms);
    }
}

// Over the web server, a command takes its time, and others may come meanwhile.
TEST(Client, WhatComesAfterOnWaitsForTheReceiver) {
    // The pause counts from the answer to ZMON, not from its start. The request begins at 0 and
    // takes 500 ms, so MV50 may go at 500 + 1200 = 1700, although it was asked for during the
    // request.
    kit::DriverHome home(Driver());
    const auto context = Context::Root(home.Clock);
    Client client("avr", home.World.NewClient({}));
    std::future<Result<void>> volume;
    std::string sent;
    home.Web.Handle("http://avr/", [&](const auto&, const auto& request) {
        const auto command = request.Url.substr(request.Url.find('?'));
        sent += Format("{}@{} ", command, (home.Clock.Now().Mono - MonoTime(1h)) / 1ms);
        if (command == "?ZMON") {
            // This has to be another thread: MV50 waits for ZMON to finish, and ZMON can't finish
            // before this handler returns.
            volume = std::async([&] { return client.Send(context, "MV50"); });
            home.Clock.Advance(500ms);
        }
        return kit::Reply("");
    });
    EXPECT_TRUE(client.Send(context, "ZMON"));
    home.Clock.AwaitTimer(1200ms);
    home.Clock.Advance(1200ms);
    EXPECT_TRUE(volume.get());
    EXPECT_EQ(sent, "?ZMON@0 ?MV50@1700 ");
}

TEST(Client, RepeatsWhatWasLostUntilANewerCommandSetsTheSame) {
    kit::DriverHome home(Driver());
    home.Web.Answer("http://avr/", kit::Reply(""));
    const auto context = Context::Root(home.Clock);
    auto [ours, theirs] = kit::MemoryStream::Pair();
    const Client::Connection control = std::move(ours);
    Client client("avr", home.World.NewClient({}));
    client.Heard(control);
    for (const auto* command : {"MV49", "MUON", "MVUP"}) {
        EXPECT_TRUE(client.Send(context, command));
        // This ends the pause after each command. Otherwise the next Send would wait for a clock
        // that nobody moves.
        home.Clock.Advance(60ms);
    }
    client.Drop(control);
    EXPECT_TRUE(client.Send(context, "MV30"));
    EXPECT_TRUE(client.Repeat(context));
    std::string sent;
    for (const auto& request : home.Web.TakeRequests()) {
        sent += request.Url.substr(request.Url.find('?'));
    }
    // MUON is repeated, and goes before the newer command. MV49 is left out because MV30 sets the
    // volume too. MVUP isn't repeated either: if it had arrived after all, a second one would move
    // the volume twice.
    EXPECT_EQ(sent, "?MUON?MV30");
}

TEST(Client, WhatComesWhileLostCommandsAreRepeatedWaitsForThem) {
    kit::DriverHome home(Driver());
    const auto context = Context::Root(home.Clock);
    Client client("avr", home.World.NewClient({}));
    std::string sent;
    std::future<Result<void>> newer;
    home.Web.Handle("http://avr/", [&](const auto&, const auto& request) {
        const auto command = request.Url.substr(request.Url.find('?'));
        sent += command;
        if (command == "?MUON") {
            // MV30 is asked for between the two repeated commands. It has to go after MV49, or the
            // older volume would win.
            newer = std::async([&] { return client.Send(context, "MV30"); });
        }
        return kit::Reply("");
    });
    const auto lose = [&] {
        auto [ours, theirs] = kit::MemoryStream::Pair();
        const Client::Connection control = std::move(ours);
        client.Heard(control);
        for (const auto* command : {"MUON", "MV49"}) {
            EXPECT_TRUE(client.Send(context, command));
            home.Clock.Advance(60ms);
        }
        client.Drop(control);
        return control;
    };
    lose();
    EXPECT_TRUE(client.Repeat(context));
    EXPECT_TRUE(newer.get());
    EXPECT_EQ(sent, "?MUON?MV49?MV30");

    // The same two commands are lost again, but an hour passes before the repeat. By then they are
    // too old to send, and a question on the dropped connection doesn't revive them.
    const auto control = lose();
    home.Clock.Advance(1h);
    (void)client.Ask(context, control, "ZM?");
    EXPECT_TRUE(client.Repeat(context));
    EXPECT_EQ(sent, "?MUON?MV49?MV30") << "an hour later";
}

TEST(Client, SpeaksToTheWebServerOfNewModels) {
    kit::DriverHome home(Driver());
    home.Web.Answer("http://avr/", kit::Reply("Forbidden", 403));
    // Each question has its zone1 element, as ParseAnswers demands, but only the first has text.
    // The empty ones don't make the status fail.
    home.Web.Answer("http://avr:8080/goform/AppCommand.xml",
                    kit::Reply("<rx><cmd><zone1>ON</zone1></cmd><cmd><zone1/></cmd>"
                               "<cmd><zone1/></cmd><cmd><zone1/></cmd></rx>"));
    home.Web.Answer("http://avr:8080/goform/formiPhoneAppDirect.xml?MVUP", kit::Reply(""));
    Client client("avr", home.World.NewClient({}));
    const auto context = Context::Root(home.Clock);
    EXPECT_TRUE(client.Status(context).value().Power.value());
    home.Web.TakeRequests();
    EXPECT_TRUE(client.Send(context, "MVUP"));
    // One request means that the client remembers which port answered and doesn't try the first
    // one again.
    EXPECT_EQ(home.Web.TakeRequests().size(), 1);
}

// Port 80 forbids and port 8080 refuses, so the first command fails. The client must not settle on
// 8080 after that, because the next command is answered on port 80 again.
TEST(Client, FindsAnOlderModelAgainAfterAnotherDeviceAtItsAddress) {
    kit::DriverHome home(Driver());
    home.Web.Answer("http://avr/", kit::Reply("Forbidden", 403));
    home.Web.Answer("http://avr:8080/", Error("refused"));
    Client client("avr", home.World.NewClient({}));
    const auto context = Context::Root(home.Clock);
    EXPECT_FALSE(client.Send(context, "MVUP"));
    home.Web.Answer("http://avr/", kit::Reply(""));
    EXPECT_TRUE(client.Send(context, "MVUP"));
}

// Each test gets a fresh home. It calls start itself, since listeners and web answers often have
// to be there before the driver runs.
class Receiver : public testing::Test {
protected:
    void start() {
        home.SetAccounts(saved);
        ASSERT_EQ(home.Start(), "ok");
    }
    const hap::Accessory& accessory() const { return *home.Running.Accessories[0]; }
    // Plays the receiver's side of a new connection up to the last question. The first question
    // comes at once and each later one after 60 ms. The pause after MU? is still running on
    // return, so a test advances 60 ms before it writes. The caller must keep the link, or the
    // connection closes.
    std::unique_ptr<Stream> acceptQuestions(net::TcpListener& listener) {
        auto link = listener.Accept(*home.Life).value();
        LineReader commands(*link, 100, "\r");
        EXPECT_EQ(commands.Next(*home.Life).value(), "ZM?");
        for (const auto* question : {"PW?", "SI?", "MV?", "MU?"}) {
            home.Clock.AwaitTimer(60ms);
            home.Clock.Advance(60ms);
            EXPECT_EQ(commands.Next(*home.Life).value(), question);
        }
        return link;
    }
    // The commands that came to the web server since the last call.
    std::string webCommands() {
        // Status and device info requests have no question mark and are left out, but they are
        // taken off the list too.
        std::string all;
        for (const auto& request : home.Web.TakeRequests()) {
            const auto command = request.Url.find('?');
            if (command != std::string::npos) all += request.Url.substr(command);
        }
        return all;
    }
    // The driver works on its own threads, so a value may appear a little later than the event
    // that caused it.
    bool shows(iid which, std::string_view value) const {
        return kit::Eventually(
            [&] { return kit::ReadCharacteristic(accessory(), which) == value; });
    }

    kit::DriverHome home{Driver()};
};

// The name falls back to "Denon AV Receiver" because the saved entry has neither name, brand nor
// model. Nothing answers here, so the values are those before the first report.
TEST_F(Receiver, Layout) {
    start();
    EXPECT_EQ(kit::AccessoryText(accessory()),
              R"(2: Denon AV Receiver, Denon, AV Receiver, d1, 1.0.0
32 D8 primary linked [48 64 80]
  33 B0 uint8 pr,pw,ev 0..1 step 1 = 0
  34 E7 uint32 pr,pw,ev 1..2 step 1 = 1
  35 E3 string pr,ev = "Denon AV Receiver"
  36 E8 uint8 pr,ev 0..1 step 1 = 1
  37 E1 uint8 pw valid [0 1 2 3 4 5 6 7 8 9 10 11 15]
48 113
  49 11A bool pr,pw,ev = false
  50 B0 uint8 pr,ev = 1
  51 E9 uint8 pr,ev 0..3 step 1 = 3
  52 EA uint8 pw valid [0 1]
  53 119 uint8 pr,pw,ev percentage 0..100 step 1 = 0
64 D9
  65 23 string pr = "Radio"
  66 E3 string pr,ev = "Radio"
  67 DB uint8 pr,ev 0..10 step 1 = 2
  68 D6 uint8 pr,ev 0..1 step 1 = 1
  69 135 uint8 pr,ev 0..1 step 1 = 0
  70 E6 uint32 pr = 1
80 D9
  81 23 string pr = "Game"
  82 E3 string pr,ev = "Game"
  83 DB uint8 pr,ev 0..10 step 1 = 3
  84 D6 uint8 pr,ev 0..1 step 1 = 1
  85 135 uint8 pr,ev 0..1 step 1 = 0
  86 E6 uint32 pr = 2
)");
}

TEST_F(Receiver, FollowsTheControlPort) {
    const auto listener = controlPort();
    start();
    const auto link = acceptQuestions(*listener);
    LineReader commands(*link, 100, "\r");
    // The lines end in different ways, and one starts with a blank. "my game" matches the code MY
    // GAME, MVMAX is no volume, and MV505 counts as step 50 of 98, which is 51 percent.
    ASSERT_TRUE(link->Write(*home.Life, AsBytes("ZMON\r\n SImy game\rMVMAX 98\rMV505\n")));
    EXPECT_TRUE(shows(volume, "51") && shows(power, "1") && shows(input, "2"));

    // It confirms what is written below. So only the pause's timer runs before the next connection.
    home.Web.Answer(web, kit::Reply("<item><Power><value>STANDBY</value></Power>"
                                    "<MasterVolume><value>-31</value></MasterVolume>"
                                    "<Mute><value>on</value></Mute></item>"));
    home.Clock.Advance(60ms);
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), mute, 1), "ok");
    EXPECT_EQ(commands.Next(*home.Life).value(), "MUON");
    home.Clock.Advance(60ms);
    // Half of 98 steps is 49. The web status set above says the same: -31 + 80 = 49.
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), volume, 50), "ok");
    EXPECT_EQ(commands.Next(*home.Life).value(), "MV49");
    home.Clock.Advance(60ms);
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), buttons, 0), "ok");
    EXPECT_EQ(commands.Next(*home.Life).value(), "MVUP");
    home.Clock.Advance(60ms);
    link->Close();
    EXPECT_TRUE(shows(power, "0"));
    EXPECT_TRUE(home.Log.Await("denon: control port: end of input"));
    // After the connection is lost, the web server gets the commands that set a value once more.
    // MVUP is a step and is left out.
    EXPECT_EQ(webCommands(), "?MUON?MV49") << "they may have got lost";

    home.Clock.AwaitTimer(15s);
    home.Clock.Advance(15s);
    const auto silent = acceptQuestions(*listener);  // as if it served another client
    // The write waits for the pause after the last question, so it runs on its own thread while
    // the loop moves the clock. The new connection has said nothing yet, so MUOFF goes to the web
    // server.
    auto unmuted = std::async([&] { return kit::WriteCharacteristic(accessory(), mute, 0); });
    EXPECT_TRUE(kit::Eventually([&] {
        home.Clock.Advance(10ms);  // the pause after a question
        return unmuted.wait_for(0s) == std::future_status::ready;
    }));
    EXPECT_EQ(unmuted.get(), "ok");
    EXPECT_EQ(webCommands(), "?MUOFF");
}

TEST_F(Receiver, CommandsGoToTheWebServerWithoutTheControlPort) {
    const auto status = web + "formMainZone";
    home.Web.Answer(status, kit::Reply("<item><Power><value>ON</value></Power></item>"));
    start();
    ASSERT_TRUE(shows(power, "1"));
    const auto direct = web + "formiPhoneAppDirect.xml?";
    home.Web.Answer(direct, kit::Reply(""));
    // Steps are rounded down and have two digits: 5 percent of 98 is 4.9, sent as 04. A write of
    // 100 is sent as 70, below the top step. Key 10 is accepted but sends nothing.
    const struct {
        iid to;
        int value;
        const char* want;
    } cases[] = {
        {power, 1, "?ZMON"},  {power, 0, "?ZMOFF"},    {input, 2, "?SIMY%20GAME"},
        {volume, 5, "?MV04"}, {volume, 50, "?MV49"},   {volume, 100, "?MV70"},
        {mute, 1, "?MUON"},   {buttons, 1, "?MVDOWN"}, {key, 15, "?MNINF"},
        {key, 10, ""},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(kit::WriteCharacteristic(accessory(), c.to, c.value), "ok");
        EXPECT_EQ(webCommands(), c.want);
        // This covers the longest pause, the one after turning on.
        home.Clock.Advance(1200ms);
    }

    home.Web.Answer(direct, kit::Reply("", 500));
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), power, 1), "-70402");
    EXPECT_EQ(home.Log.Last(),
              "denon: ZMON: denon: /goform/formiPhoneAppDirect.xml?ZMON answered 500 Internal "
              "Server Error");
    home.Web.Answer(status, kit::Reply("", 500));
    // The loop leaves open how many failed polls it takes until Home sees the receiver as
    // unreachable.
    EXPECT_TRUE(kit::Eventually([&] {
        home.Clock.Advance(15s);
        return !accessory().Reachable();
    }));
}

// With one zone, power goes by PW commands instead of ZM. With a maximum of 60, -50.0 decibels is
// step 30 and thus 50 percent, and writing 40 percent sends 60 * 0.4 = 24.
TEST_F(Receiver, ItIsSpokenToAsItsModelUnderstands) {
    std::string source = "DVD";
    home.SetAccounts(R"({"denon":[{"id":"d1","host":"127.0.0.1"}]})");
    home.Web.Answer(web + "formiPhoneAppDirect.xml?", kit::Reply(""));
    home.Web.Answer(web + "Deviceinfo.xml",
                    kit::Reply("<Device_Info><DeviceZones>1</DeviceZones><Zone><Volume>"
                               "<MaxValue>60</MaxValue></Volume></Zone></Device_Info>"));
    home.Web.Handle(web + "formMainZone", [&source](auto&&...) {
        return kit::Reply("<item><Power><value>ON</value></Power><InputFuncSelect><value>" +
                          source +
                          "</value></InputFuncSelect><MasterVolume><value>-50.0</value>"
                          "</MasterVolume></item>");
    });
    ASSERT_EQ(home.Start(), "ok");
    ASSERT_TRUE(shows(volume, "50"));
    home.Clock.AwaitTimer(15s);  // the pause before the next poll
    const auto expect = [&](iid to, int value, std::string_view want) {
        webCommands();
        EXPECT_EQ(kit::WriteCharacteristic(accessory(), to, value), "ok");
        EXPECT_EQ(webCommands(), want);
        home.Clock.Advance(1200ms);
    };
    expect(power, 0, "?PWSTANDBY");
    expect(power, 1, "?PWON");
    expect(volume, 40, "?MV24");
    expect(volume, 100, "?MV42");
    expect(input, 4, "?SIGAME");
    // Two seconds have now passed since SIGAME, and the status still says DVD. So the driver tries
    // the input's other name, GAME1.
    home.Clock.Advance(800ms);
    std::string then;
    EXPECT_TRUE(kit::Eventually([&] { return (then += webCommands()) == "?SIGAME1"; })) << then;
    expect(input, 2, "?SIDVD");

    // Once the receiver itself reports GAME1, input 4 is shown, and the next write uses that name
    // at once.
    source = "GAME1";
    home.Clock.AwaitTimer(15s);
    home.Clock.Advance(15s);
    ASSERT_TRUE(shows(input, "4"));
    expect(input, 4, "?SIGAME1");
}

TEST_F(Receiver, APollDoesNotUndoAWriteThatOvertookIt) {
    // The handler belongs to home, which outlives this function, so it shares ownership of the
    // counter.
    const auto polls = std::make_shared<std::atomic<int>>(0);
    home.Web.Answer(web + "formiPhoneAppDirect.xml?", kit::Reply(""));
    home.Web.Handle(web + "formMainZone", [this, polls](auto&&...) {
        // The write happens while the second poll is being answered. The reply has no mute, which
        // reads as false, but it is older than the write and must not undo it. A later poll may.
        if (++*polls == 2) EXPECT_EQ(kit::WriteCharacteristic(accessory(), mute, 1), "ok");
        return kit::Reply("<item><Power><value>ON</value></Power></item>");  // an old state
    });
    start();
    ASSERT_TRUE(kit::Eventually([&] { return accessory().Reachable(); }));
    ASSERT_TRUE(kit::Eventually([&] {
        home.Clock.Advance(1s);
        return *polls == 2;
    }));
    EXPECT_TRUE(shows(mute, "true"));
    EXPECT_TRUE(kit::Eventually([&] {
        home.Clock.Advance(15s);
        return kit::ReadCharacteristic(accessory(), mute) ==
               "false";  // somebody has turned it back on
    }));
}

TEST_F(Receiver, ACommandStandsUntilItIsReported) {
    const auto listener = controlPort();
    start();
    const auto link = acceptQuestions(*listener);
    // An accepted connection isn't enough for OK. The first line from the receiver is.
    EXPECT_EQ(home.Health->List()[0].State, health::State::Starting) << "it may hang up";
    ASSERT_TRUE(link->Write(*home.Life, AsBytes("MV30\r")));
    EXPECT_TRUE(kit::Eventually([&] { return home.Health->List()[0].State == health::State::OK; }));

    kit::Events events(accessory());
    home.Clock.Advance(60ms);
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), volume, 40), "ok");
    // MV30 is older than the write and must not show. MV39 confirms it, as 40 percent of 98 is
    // 39.2. MUON comes last, so its event tells that both volume lines were handled, and a single
    // volume event is left.
    ASSERT_TRUE(link->Write(*home.Life, AsBytes("MV30\rMV39\rMUON\r")));
    EXPECT_TRUE(events.Await("49=true"));
    EXPECT_EQ(events.Take(), "53=40 49=true");
}

TEST_F(Receiver, AnotherAtItsAddressIsNotTakenForIt) {
    home.SetAccounts(R"({"denon":[{"id":"d1","host":"127.0.0.1","mac":"00:05:cd:00:00:01"}]})");
    home.Web.Answer(web, kit::Reply("<item><Power><value>ON</value></Power></item>"));
    home.Web.Answer(web + "Deviceinfo.xml", ErrTimeout);
    ASSERT_EQ(home.Start(), "ok");
    // A timeout leaves the identity open, and the receiver is still shown. Only a different MAC
    // rules it out.
    ASSERT_TRUE(shows(power, "1")) << "it may be ours";
    home.Web.TakeRequests();

    home.Web.Answer(web + "Deviceinfo.xml", deviceInfo("0005CD000002"));
    home.Clock.AwaitTimer(15s);
    home.Clock.Advance(15s);
    ASSERT_TRUE(home.Log.Await("00:05:cd:00:00:02, not 00:05:cd:00:00:01"));
    EXPECT_EQ(kit::WriteCharacteristic(accessory(), power, 1), "-70402");
    for (const auto& request : home.Web.TakeRequests()) {
        // Neither a command nor a status request may reach the other device. It is only asked who
        // it is.
        EXPECT_EQ(request.Url, web + "Deviceinfo.xml");
    }
    // The poll and the write both meet the other device, but it is logged once.
    EXPECT_EQ(home.Log.Lines().size(), 1);
}

}  // namespace
}  // namespace tarnwel::denon
