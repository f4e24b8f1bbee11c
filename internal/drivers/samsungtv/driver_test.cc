/*
 * Exercises the Samsung TV driver the way the running program uses it: through the setup card, the
 * command line, characteristic reads and writes, and background polling. Two fakes play the TV: a
 * WebSocket server on port 8002 that logs what it hears, and canned replies for the status address
 * on port 8001. Time belongs to the test's clock, so a test first waits until the driver has set
 * its timer and only then advances; the other way round, the advance could come too early and the
 * driver would wait on. A test sets the saved list and the status reply before the step that reads
 * them.
 */
#include "internal/drivers/samsungtv/driver.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/drivers/samsungtv/device.h"
#include "tests/kit/certificate.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"
#include "tests/kit/websocket/server.h"

namespace tarnwel::samsungtv {
namespace {

using namespace std::chrono_literals;

enum iid : uint8_t { power = 17, input = 18, key = 21, mute = 49, buttons = 52 };

// The path the driver has to call, here without a token. Tests append "&token=" and the
// percent-encoded token, so the token t+2 is looked for as t%2B2.
const std::string channel = "/api/v2/channels/samsung.remote.control?name=VGFybndlbCBIZWxwZXI%3D";
const std::string statusUrl = "http://127.0.0.1:8001/api/v2/";
// The token contains a plus sign on purpose: unescaped in a query it could be read as a space, so
// a driver that forgot to escape it would fail the Keys test.
constexpr std::string_view allows = R"({"event":"ms.channel.connect","data":{"token":"t+2"}})";

// Logs the addresses that are called, and the messages. `ask` runs before each verdict.
struct fakeTV {
    // Each connection logs the called path first, then runs `ask`, then sends a binary message, a
    // text that isn't JSON, and the verdict. The driver thus has to pass over two useless messages
    // before it finds the answer. Afterwards the loop logs what the driver says until a read
    // fails.
    explicit fakeTV(
        std::string_view verdict, const std::function<void()>& ask = [] {})
        : server(8002, kit::WebSocketServer::Security::Tls,
                 [this, verdict, ask](const Context& context, const auto& target, auto& socket) {
                     heard.Print()(target);
                     ask();
                     (void)socket.WriteBinary(context,
                                              AsBytes(R"({"event":"ms.channel.timeOut"})"));
                     (void)socket.WriteText(context, "no JSON");
                     (void)socket.WriteText(context, verdict);
                     while (const auto said = socket.Read(context)) heard.Print()(said->Payload);
                 }) {}

    // Declared before the server because members are destroyed in reverse order: the log has to
    // outlive the server whose handler writes to it.
    kit::Log heard;
    kit::WebSocketServer server;
};

// Builds the exact text of the saved list for one TV. Tests compare it with the stored text as a
// whole, so the order of the fields matters, and an empty fingerprint means that the field is
// absent.
std::string saved(std::string_view token, std::string_view fingerprint = "",
                  std::string_view mac = "aa:bb:cc:dd:ee:ff") {
    return Format(R"({{"samsungtv":[{{"ip":"127.0.0.1","mac":"{}","token":"{}"{}}}]}})", mac, token,
                  fingerprint.empty() ? "" : Format(R"(,"fingerprint":"{}")", fingerprint));
}

class Samsung : public testing::Test {
protected:
    std::string submit(const std::string& mac = "AA-BB-CC-DD-EE-FF") {
        return kit::CardFlow(home.Card("samsungtv"))
            .Submit(Context::Root(home.Clock), {{"ip", " 127.0.0.1 "}, {"mac", mac}});
    }
    std::string write(iid which, int value) const {
        return kit::WriteCharacteristic(*home.Running.Accessories[0], which, value);
    }

    kit::DriverHome home{Driver()};
};

TEST_F(Samsung, SavedFirstAndAskedAfterwards) {
    // The fingerprint "00" can't be the one of the fake TV. Nothing listens yet, so the card only
    // adds a note, but it has already saved the TV: the token t1 stays and the old fingerprint
    // goes, which lets the TV present a new certificate.
    home.SetAccounts(saved("t1", "00"));
    EXPECT_TRUE(submit().starts_with("found: [Samsung TV] | note: The TV didn't answer"));
    EXPECT_EQ(home.AccountsText(), saved("t1"));
    {
        // A refusal is an error for the user but leaves the saved entry as it was. The block ends
        // this fake before the next one needs port 8002.
        const fakeTV tv(R"({"event":"ms.channel.unauthorized"})");
        EXPECT_EQ(submit(), Format("error: {}", ErrNotAllowed.Text));
        EXPECT_EQ(home.AccountsText(), saved("t1"));
    }
    // The clock moves 25 s between the call and the verdict, so the submit succeeds only if the
    // driver allows its owner more time than that.
    const fakeTV tv(allows, [&] { home.Clock.Advance(25s); });  // its owner takes some time
    EXPECT_EQ(submit(), "found: [Samsung TV]");
    EXPECT_EQ(home.AccountsText(), saved("t+2", kit::ServerFingerprint));
    EXPECT_EQ(tv.heard.Text(), channel + "&token=t1\n");
}

TEST_F(Samsung, Command) {
    // The cases run in order on one home: the fifth saves Den although no TV answers, and the
    // sixth lists it. The wanted texts are only beginnings. A MAC with dots is accepted and listed
    // with colons, while one without separators is refused.
    const std::pair<std::vector<std::string>, const char*> cases[] = {
        {{"add", "10.0.0.7"}, "error: usage: "},
        {{"list", "all"}, "error: usage: "},
        {{"add", "10.0.0.7:8002", "aa:bb:cc:dd:ee:ff"}, "error: \"10.0.0.7:8002\" isn't an IP"},
        {{"add", "10.0.0.7", "aabbccddeeff"}, "error: \"aabbccddeeff\" isn't a MAC"},
        {{"add", "-name=Den", "::1", "aabb.ccdd.eeff"},
         "saved Den; choose Allow on the TV if it asks\n"
         "the TV didn't answer (samsungtv: can't reach the TV: "},
        {{"list"}, "Den\t::1\taa:bb:cc:dd:ee:ff\n"},
    };
    for (const auto& [words, want] : cases) {
        const auto said = home.Run(words);
        EXPECT_TRUE(said.starts_with(want)) << said;
    }
}

TEST_F(Samsung, PowerState) {
    // A missing PowerState counts as on, but an empty one or a number doesn't. A failed read and a
    // TV that is off both give false here. The last body is the first one with 65,536 spaces
    // inside, 65,538 bytes in all, so its size alone makes the difference.
    const std::pair<http::Response, bool> cases[] = {
        {kit::Reply("{}"), true},
        {kit::Reply(R"({"device":{"PowerState":"on"}})"), true},
        {kit::Reply(R"({"device":{"PowerState":"standby"}})"), false},
        {kit::Reply(R"({"device":{"PowerState":""}})"), false},
        {kit::Reply(R"({"device":{"PowerState":1}})"), false},
        {kit::Reply("{}", 503), false},
        {kit::Reply("{" + std::string(64 << 10, ' ') + "}"), false},
    };
    for (const auto& [answer, want] : cases) {
        home.Web.Answer(statusUrl, answer);
        const auto status = ReadStatus(Context::Root(home.Clock), home.Web, "127.0.0.1");
        EXPECT_EQ(status && status->On, want) << answer.Body.substr(0, 40);
    }
}

TEST_F(Samsung, Keys) {
    const fakeTV tv(allows);
    // The first entry is skipped for its address, so the second one becomes Accessories[0], the
    // one that write() uses.
    home.SetAccounts(R"({"samsungtv":[{"name":"Bad","ip":"tv","mac":"aa:bb:cc:dd:ee:00"},)"
                     R"({"ip":"127.0.0.1","mac":"AA-BB-CC-DD-EE-FF"}]})");
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_TRUE(home.Log.Has("samsungtv: skipping Bad: \"tv\" isn't an IP address"));
    home.Clock.AwaitTimer(2s);         // after the first poll
    EXPECT_EQ(write(power, 0), "ok");  // the TV is off
    EXPECT_EQ(tv.heard.Text(), "");

    // From here on the TV is on. The clock hasn't moved since the last write, so the next one has
    // to ask the TV for its state instead of going by the last poll.
    home.Web.Answer(statusUrl, kit::Reply("{}"));
    const struct {
        iid to;
        int value;
        const char* key;
    } cases[] = {{power, 0, "KEY_POWER"},   {input, 7, "KEY_TV"},        {mute, 0, "KEY_MUTE"},
                 {buttons, 0, "KEY_VOLUP"}, {buttons, 1, "KEY_VOLDOWN"}, {key, 8, "KEY_ENTER"}};
    for (const auto& c : cases) {
        EXPECT_EQ(write(c.to, c.value), "ok");
        EXPECT_TRUE(tv.heard.Await(
            Format(R"({{"method":"ms.remote.control","params":{{"Cmd":"Click","DataOfCmd":"{}",)"
                   R"("Option":"false","TypeOfRemote":"SendRemoteKey"}}}})",
                   c.key)));
    }
    // The saved entry had no token, so the first call has none. The verdict then supplies t+2, and
    // the call after the power key carries it; the other five keys share that second connection.
    EXPECT_EQ(tv.heard.Lines()[0], channel);
    const auto visits = [&] { return tv.heard.Count(channel + "&token=t%2B2"); };
    EXPECT_EQ(visits(), 1) << "after the power key; a TV may ask its owner at each";
    home.Clock.Advance(30s);
    // After 30 s the connection ends and the next key opens another one. The write is repeated
    // because the driver may not notice the end at once.
    EXPECT_TRUE(kit::Eventually([&] { return write(mute, 0) == "ok" && visits() == 2; }));
    EXPECT_NE(home.AccountsText().find("t+2"), std::string::npos);
}

// The power key toggles, and a TV still reports "on" for some seconds.
TEST_F(Samsung, TwoOffsAreOneKey) {
    const fakeTV tv(allows);
    home.Web.Answer(statusUrl, kit::Reply("{}"));
    home.SetAccounts(saved("t+2"));
    ASSERT_EQ(home.Start(), "ok");
    // Waits for a good poll, so that the driver knows the TV as on before the two writes.
    EXPECT_TRUE(kit::Eventually([&] { return home.Health->List()[0].State == health::State::OK; }));
    {
        // Both writers ask for off at the same time. If each sent the key, the second would turn
        // the TV on again.
        const Thread other("other", [&] { EXPECT_EQ(write(power, 0), "ok"); });
        EXPECT_EQ(write(power, 0), "ok");
    }
    home.Clock.AwaitTimer(2s);
    // Forgets the requests made so far, so that the one awaited below can only come from the poll
    // that the advance sets off.
    home.Web.TakeRequests();
    home.Clock.Advance(2s);
    EXPECT_TRUE(home.Web.AwaitRequests(1));
    // The status reply still says on, yet the power reads 0: for a while the driver has to trust
    // the key it sent more than the TV.
    EXPECT_EQ(kit::ReadCharacteristic(*home.Running.Accessories[0], power), "0");
    // The mute key comes last as a marker: once it has been heard, a second power key sent before
    // it would be in the log too.
    EXPECT_EQ(write(mute, 1), "ok");
    EXPECT_TRUE(tv.heard.Await("KEY_MUTE"));
    EXPECT_EQ(tv.heard.Count("KEY_POWER"), 1);
}

// A click would only turn its picture off, and the next one turn it on.
TEST_F(Samsung, AFrameGoesOffWhenTheKeyIsHeld) {
    const fakeTV tv(allows);
    home.Web.Answer(statusUrl, kit::Reply(R"({"device":{"FrameTVSupport":"true"}})"));
    home.SetAccounts(saved("t+2"));
    ASSERT_EQ(home.Start(), "ok");
    // The write doesn't return until the key is released, and the release waits for the clock. It
    // therefore needs its own thread while the test moves the time.
    const Thread phone("phone", [&] { EXPECT_EQ(write(power, 0), "ok"); });
    EXPECT_TRUE(tv.heard.Await(R"("Cmd":"Press","DataOfCmd":"KEY_POWER")"));
    home.Clock.AwaitTimer(3s);
    EXPECT_EQ(tv.heard.Count("Release"), 0);
    home.Clock.Advance(3s);
    EXPECT_TRUE(tv.heard.Await(R"("Cmd":"Release","DataOfCmd":"KEY_POWER")"));
}

// Otherwise the TV's own remote may do nothing.
TEST_F(Samsung, AHeldKeyIsReleasedAlsoWhenTheProgramStops) {
    const fakeTV tv(allows);
    home.Web.Answer(statusUrl, kit::Reply(R"({"device":{"FrameTVSupport":"true"}})"));
    home.SetAccounts(saved("t+2"));
    ASSERT_EQ(home.Start(), "ok");
    // The write fails because the program stops during the three seconds. The release still has to
    // go out, so it can't depend on the context that was just cancelled.
    const Thread phone("phone", [&] { EXPECT_EQ(write(power, 0), "-70402"); });
    EXPECT_TRUE(tv.heard.Await(R"("Cmd":"Press","DataOfCmd":"KEY_POWER")"));
    home.Life->Cancel();
    EXPECT_TRUE(tv.heard.Await(R"("Cmd":"Release","DataOfCmd":"KEY_POWER")"));
}

TEST_F(Samsung, ATVThatIgnoresWakeUpsGetsThePowerKeyOnce) {
    const fakeTV tv(allows);
    home.Web.Answer(statusUrl, kit::Reply(R"({"device":{"PowerState":"standby"}})"));
    home.SetAccounts(saved("t+2"));
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(write(power, 1), "ok");
    // Waiting for the timer before each advance makes one call worth one poll. The key is due
    // after the fifth, that is after 10 s, and five more polls must not repeat it.
    const auto poll = [&] {
        home.Clock.AwaitTimer(2s);
        home.Clock.Advance(2s);
    };
    for (int polls = 0; polls < 5; polls++) {
        EXPECT_EQ(tv.heard.Text(), "") << "the wake-up may still work";
        poll();
    }
    EXPECT_TRUE(tv.heard.Await("KEY_POWER"));
    for (int polls = 0; polls < 5; polls++) poll();
    EXPECT_EQ(tv.heard.Count("KEY_POWER"), 1);
}

TEST_F(Samsung, AMistypedHardwareAddressIsCorrectedByAddingTheTVAgain) {
    const fakeTV tv(allows);
    // This entry shares the fake TV's certificate but has another MAC, so adding the TV must not
    // overwrite it.
    home.SetAccounts(saved("t1", kit::ServerFingerprint, "aa:bb:cc:dd:ee:00"));
    home.Web.Answer(statusUrl, kit::Reply(R"({"device":{"wifiMac":"AA:BB:CC:DD:EE:11"}})"));
    EXPECT_EQ(
        submit(),
        "found: [Samsung TV] | note: The TV's MAC address seems to be aa:bb:cc:dd:ee:11, not "
        "aa:bb:cc:dd:ee:ff. If Home can't turn the TV on, add it again with that one. Behind a "
        "Wi-Fi repeater, the one you typed is right if the TV's settings show it.");
    EXPECT_EQ(submit("aa:bb:cc:dd:ee:11"), "found: [Samsung TV]");
    // Home goes on knowing it by its ID. The first one, with the same certificate, is another TV.
    EXPECT_EQ(
        home.Run({"list"}),
        "Samsung TV\t127.0.0.1\taa:bb:cc:dd:ee:00\nSamsung TV\t127.0.0.1\taa:bb:cc:dd:ee:11\n");
    EXPECT_TRUE(home.AccountsText().find(R"({"id":"aabbccddeeff",)") != std::string::npos);
}

TEST_F(Samsung, AnotherSavedTVAtItsAddressIsNotTakenForIt) {
    const std::string mine = "aa:bb:cc:dd:ee:ff";
    const std::string other = "aa:bb:cc:dd:ee:00";
    const std::string stranger =
        Format("another device answers at its address: {}, not {}", other, mine);
    // Only the first case is refused: there, both the Wi-Fi address that the TV reports and the
    // neighbor's address belong to the other saved TV. In the second and third, one of the two is
    // the TV's own, and in the last two, one is empty.
    const struct {
        const char *name, *otherIP;
        std::string wifi, neighbor, want;  // the first poll, then a read and a write of its power
    } cases[] = {
        {"it has got the other's address", "10.0.0.7", "AA:BB:CC:DD:EE:00", other,
         stranger + " -70402 -70402"},
        {"the other is its Wi-Fi, at an older address", "10.0.0.7", other, mine, "ok 0 ok"},
        {"the other is its cable, at an older address", "10.0.0.7", mine, other, "ok 0 ok"},
        {"the other is its cable, at the same address", "127.0.0.1", "", other, "ok 0 ok"},
        {"behind a router", "10.0.0.7", other, "", "ok 0 ok"},
    };
    for (const auto& c : cases) {
        home.Web.Answer(statusUrl,
                        kit::Reply(Format(
                            R"({{"device":{{"PowerState":"standby","wifiMac":"{}"}}}})", c.wifi)));
        const auto life = Context::Root(home.Clock);
        home.SetAccounts(
            Format(R"({{"samsungtv":[{{"ip":"127.0.0.1","mac":"{}"}},{{"ip":"{}","mac":"{}"}}]}})",
                   mine, c.otherIP, other));
        // Builds the device directly instead of starting the driver, because only so can the test
        // replace the lookup of the hardware address behind an IP.
        Device device(life, home.World, Accounts.Load(home.World)->front(),
                      [&](std::string_view) { return c.neighbor; });
        const auto accessory = device.Build(home.IDs).value();
        std::string polled;
        Scope running(life);
        // The callback cancels the scope after the first outcome, so Run ends after one poll.
        device.Run(running, [&](const Result<void>& outcome) {
            polled = kit::Show(outcome);
            running.Cancel();
        });
        // The write asks a TV in standby to turn off, which needs no key, so this test has no fake
        // TV.
        EXPECT_EQ(Format("{} {} {}", polled, kit::ReadCharacteristic(*accessory, power),
                         kit::WriteCharacteristic(*accessory, power, 0)),
                  c.want)
            << c.name;
    }
}

TEST_F(Samsung, ATVThatIsOffIsThereAlsoAfterACrash) {
    home.Web.Handle(statusUrl, [](const auto&, const auto&) -> Result<http::Response> {
        throw std::runtime_error("out of memory");
    });
    home.SetAccounts(saved("t1"));
    ASSERT_EQ(home.Start(), "ok");
    const auto& accessory = *home.Running.Accessories[0];
    ASSERT_TRUE(kit::Eventually([&] { return !accessory.Reachable(); }));
    // A timeout means that the TV is off, not that it's gone, so the accessory becomes reachable
    // again. The reply is replaced before the 10 s pause ends, or the next try would throw again.
    home.Web.Answer(statusUrl, ErrTimeout);
    home.Clock.AwaitTimer(10s);
    home.Clock.Advance(10s);
    EXPECT_TRUE(kit::Eventually([&] { return accessory.Reachable(); }));
}

TEST_F(Samsung, TheTokenGoesToNoOtherCertificate) {
    const fakeTV impostor(allows);
    home.SetAccounts(saved("t1", "00"));
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(write(mute, 1), "-70402");
    EXPECT_EQ(home.Log.Text(),
              "samsungtv Samsung TV: KEY_MUTE: samsungtv: can't reach the TV: the TV's certificate "
              "changed; add the TV again to accept the new one\n");
    // Not even the path was logged, and the path would carry the token. The certificate thus has
    // to be checked before the request is sent.
    EXPECT_EQ(impostor.heard.Text(), "");
}

TEST_F(Samsung, ATVThatIsAddedAgainWorksAtOnce) {
    fakeTV tv(allows);
    home.SetAccounts(saved("t1", "00"));
    ASSERT_EQ(home.Start(), "ok");
    EXPECT_EQ(write(mute, 1), "-70402");
    // Saving the TV without a fingerprint is enough to make the next write work; there is no
    // second Start.
    home.SetAccounts(saved("t1"));
    EXPECT_EQ(write(mute, 1), "ok");
    EXPECT_TRUE(tv.heard.Await("KEY_MUTE"));

    // The new token is first used by the next connection, so the open one has to end before a call
    // with t5 can be seen.
    home.SetAccounts(saved("t5", kit::ServerFingerprint));
    home.Clock.Advance(30s);  // the connection ends
    EXPECT_TRUE(kit::Eventually(
        [&] { return write(mute, 1) == "ok" && tv.heard.Count(channel + "&token=t5") == 1; }));
}

}  // namespace
}  // namespace tarnwel::samsungtv
