/*
 * Runs the driver against a fake TV that listens on this machine, with port 3000 for plain
 * connections and port 3001 for TLS. The fixture starts the driver with saved accounts, then reads
 * and writes characteristics as Home would, while the tests look at what the TV heard. Time comes
 * from a clock that the tests move by hand. They wait until the driver has set its timer before
 * they advance the clock, or the step could come too early to wake it.
 */
#include "internal/drivers/lgwebos/driver.h"

#include <gtest/gtest.h>

#include <atomic>
#include <map>

#include "base/text.h"
#include "homekit/hap/types.h"
#include "internal/drivers/lgwebos/client.h"
#include "tests/kit/certificate.h"
#include "tests/kit/driver/card.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/octets.h"
#include "tests/kit/websocket/server.h"

namespace tarnwel::lgwebos {
namespace {

using namespace std::chrono_literals;
using Security = kit::WebSocketServer::Security;

// These must equal the instance ids in the accessory that Device builds, because reads and writes
// look characteristics up by them. Events use them too: "18=2" means that the input became 2.
enum iid : uint8_t { power = 17, input = 18, key = 21, mute = 33, volume = 35, buttons = 37 };

// Logs its requests by the last word of their address.
class fakeTV {
public:
    // The handler serves one connection until Read returns nothing. Requests arrive at the target
    // "/" and get answers. Every other target is a socket for remote buttons, whose raw text is
    // only logged, after its target.
    fakeTV(uint16_t port, Security security)
        : server(port, security, [this](const Context& context, const auto& target, auto& socket) {
              while (const auto message = socket.Read(context)) {
                  if (target == "/") answer(context, socket, json::Parse(message->Payload).value());
                  if (target != "/") Heard.Print()(target + " " + Quote(message->Payload));
              }
          }) {}

    // Sets the reply's members besides its id; with none the TV doesn't answer.
    void Answer(const std::string& request, std::string members) {
        const MutexLock lock(mutex);
        answers[request] = std::move(members);
    }

    kit::Log Heard;
    std::atomic<bool> AsksItsOwner = true;

private:
    void answer(const Context& context, ws::Conn& socket, const json::Value& message) {
        const bool registers = message["type"].Text() == "register";
        const std::string name(registers ? "register" : Split(message["uri"].Text(), '/').back());
        const auto& payload = message["payload"];
        const auto& id = message["id"].Text();

        // Held until the whole reply is written, so that Answer can't change a reply halfway.
        const MutexLock lock(mutex);
        // Logged before the reply goes out: once a client has its answer, the request is certainly
        // in Heard. Of a registration only the key is logged, which keeps the long manifest out of
        // the expected texts; without a key it is null.
        Heard.Print()(name + " " + json::Encode(registers ? payload["client-key"] : payload));
        // A request that no test has prepared succeeds with an empty payload. An entry that exists
        // stays as it is, even an empty one, which means silence.
        const auto members = answers.try_emplace(name, R"("payload":{})").first->second;
        if (members.empty()) return;
        (void)socket.WriteText(context, "no JSON");
        (void)socket.WriteText(context, R"({"id":"req_0","type":"error"})");
        // This message under the registration's id tells the client that the TV is showing its
        // prompt. Without it, a later error counts as the TV's own refusal and not as the owner's.
        if (registers && AsksItsOwner)
            (void)socket.WriteText(context, R"({"id":"register_0","type":"response"})");
        (void)socket.WriteText(context, Format(R"({{"id":"{}",{}}})", id, members));
    }

    Mutex mutex;
    std::map<std::string, std::string> answers GUARDED_BY(mutex){
        {"register", R"("type":"registered","payload":{"client-key":"k2"})"}};
    // Declared last, so it is built after and destroyed before the log, the lock and the answers
    // that its handler uses.
    kit::WebSocketServer server;
};

// Gives the accounts text for one TV, with the fingerprint left out when it is empty. Tests also
// compare it with what the driver has saved, so the order and spelling of its members must match
// the store's output.
std::string saved(std::string_view key, std::string_view fingerprint = "") {
    return Format(R"({{"lgwebos":[{{"id":"a823fe010203","ip":"127.0.0.1","mac":"a8-23-fe-01-02-03")"
                  R"(,"client_key":"{}"{}}}]}})",
                  key, fingerprint.empty() ? "" : Format(R"(,"fingerprint":"{}")", fingerprint));
}

class LG : public testing::Test {
protected:
    // Returns after the first poll.
    void start(const std::string& accounts) {
        home.SetAccounts(accounts);
        ASSERT_EQ(home.Start(), "ok");
        // A first poll that fails also ends Starting, so this works for tests that expect an
        // error. Tests may call it again to begin anew with other accounts.
        ASSERT_TRUE(kit::Eventually([&] { return status().State != health::State::Starting; }));
    }
    // Returns after the polls without an answer, when the TV counts as off.
    void startWithout(const std::string& accounts) {
        home.SetAccounts(accounts);
        ASSERT_EQ(home.Start(), "ok");
        // Five polls, two seconds apart, pass without an answer before the power is expected to
        // read 0.
        for (int polls = 0; polls < 5; polls++) {
            home.Clock.AwaitTimer(2s);
            home.Clock.Advance(2s);
        }
        ASSERT_TRUE(kit::Eventually([&] { return read(power) == "0"; }));
    }
    health::Status status() const { return home.Health->List()[0]; }
    const hap::Accessory& accessory() const { return *home.Running.Accessories[0]; }
    std::string read(iid which) const { return kit::ReadCharacteristic(accessory(), which); }
    std::string write(iid which, int value) const {
        return kit::WriteCharacteristic(accessory(), which, value);
    }

    // Declared before the context, which takes its clock from here.
    kit::DriverHome home{Driver()};
    const Context context = Context::Root(home.Clock);
};

// The first attempt finds no TV and gives an error. The second one registers without the old key
// k1, hence "register null", and replaces both the key and the pinned fingerprint "00". The form's
// stray spaces and capitals must not make a second account out of the same MAC address.
TEST_F(LG, AddingAgainPairsAgainAndPinsTheCertificate) {
    home.SetAccounts(saved("k1", "00"));
    const cards::Submitted form{{"ip", " 127.0.0.1"}, {"mac", "A8-23-FE-01-02-03 "}};
    EXPECT_TRUE(kit::CardFlow(home.Card("lgwebos"))
                    .Submit(form)
                    .starts_with("error: couldn't reach the TV at 127.0.0.1 (is it on?): "));

    fakeTV tv(3001, Security::Tls);
    EXPECT_EQ(kit::CardFlow(home.Card("lgwebos")).Submit(form), "found: [LG TV (Television)]");
    EXPECT_EQ(tv.Heard.Text(), "register null\n");
    EXPECT_EQ(home.AccountsText(), saved("k2", kit::ServerFingerprint));

    // Another TV, which will get its own address later. Makers put one certificate into all.
    EXPECT_EQ(home.Run({"add", "-ip=127.0.0.1", "-mac=a8:23:fe:01:02:04"}),
              "choose Accept on the TV's screen\n"
              "saved the TV; restart tarnwel-server -bridge to show it in Home\n");

    // A declined prompt must save nothing, so the list below still has two TVs and not a third.
    tv.Answer("register", R"("type":"error","error":"403 declined")");
    EXPECT_EQ(home.Run({"add", "-ip=127.0.0.1", "-mac=00:00:00:00:00:01"}),
              "choose Accept on the TV's screen\nerror: the TV's prompt wasn't accepted; try again "
              "and choose Accept on the TV");
    EXPECT_EQ(home.Run({"list"}),
              "LG TV  127.0.0.1  a8-23-fe-01-02-03  paired\n"
              "LG TV  127.0.0.1  a8:23:fe:01:02:04  paired\n");
}

TEST_F(LG, ARefusalKeepsTheConnectionAndSilenceEndsIt) {
    fakeTV tv(3000, Security::Plain);
    tv.Answer("no", R"("payload":{"returnValue":false,"errorText":"not\n\u001bever"})");
    tv.Answer("silent", "");
    Client client(Access{.IP = "127.0.0.1", .Token = "k1"});
    // Request blocks its caller until the limit passes, so another thread has to move the clock.
    // It first waits until the TV has heard the request `count` times, because time that passes
    // earlier wouldn't count against that request.
    const auto outwait = [&](const char* uri, const char* heard, size_t count, Duration limit) {
        const Thread mover("clock", [&] {
            EXPECT_TRUE(tv.Heard.Await(heard, count));
            home.Clock.Advance(limit);
        });
        return client.Request(context, uri).error().Text();
    };

    // The line break and the escape character in the TV's text come out as one space, so a TV
    // can't put control characters into the log.
    EXPECT_EQ(client.Request(context, "a/no").error().Text(),
              "lgwebos: the TV refused: a/no: not ever");
    // Silence for 10 seconds ends the connection, which is why the next request has to register a
    // second time.
    EXPECT_EQ(outwait("a/silent", "silent", 1, 10s), "time limit exceeded");
    tv.Answer("register", "");
    EXPECT_EQ(outwait("a/no", "register", 2, 60s), ErrNotAccepted.Text);
    // The second registration sends k2, the key that the first one returned, and "no" is missing
    // after it because the registration was never answered.
    EXPECT_EQ(tv.Heard.Text(), "register \"k1\"\nno null\nsilent null\nregister \"k2\"\n");
}

// Each case changes one reply and leaves the others at their empty default, which reads as on,
// input 0, volume 0 and not muted. A volume of 100 means that no sound has been read yet: the TV
// was off, its reply was unreadable or it refused to register. A volume of -1 is raised to 0, and
// the 9 inside volumeStatus wins over the 3 beside it. The -70402 is the HAP status that stands in
// place of a value.
TEST_F(LG, Polls) {
    const struct {
        const char *request, *answer, *want;  // power, input, volume, mute, failure
    } cases[] = {
        {"getPowerState", R"("payload":{"state":"Active Standby"})", "0 0 100 false "},
        {"getPowerState", R"("type":"error")", "1 0 0 false "},
        {"getForegroundAppInfo", R"("payload":{"appId":"com.webos.app.hdmi3"})", "1 3 0 false "},
        {"getVolume", R"("payload":{"volume":-1,"muted":true})", "1 0 0 true "},
        {"getVolume", R"("payload":{"volume":3,"volumeStatus":{"volume":9,"muteStatus":true}})",
         "1 0 9 true "},
        {"getVolume", R"("payload":{"volume":"loud"})",
         "1 0 100 false lgwebos: the TV's volume can't be read"},
        {"register", R"("type":"error","error":"403")",
         "-70402 0 100 false lgwebos: the TV's pairing prompt wasn't accepted: 403"},
    };
    for (const auto& c : cases) {
        fakeTV tv(3000, Security::Plain);
        tv.Answer(c.request, c.answer);
        start(saved("k2"));
        EXPECT_EQ(Format("{} {} {} {} {}", read(power), read(input), read(volume), read(mute),
                         status().Err),
                  c.want)
            << c.answer;
    }

    // An account without a key fails as not paired, and so does a write to it.
    start(saved(""));
    EXPECT_EQ(status().Err, ErrNotPaired.Text);
    EXPECT_EQ(write(power, 0), "-70402");
}

TEST_F(LG, Writes) {
    fakeTV tv(3001, Security::Tls);
    // The TV names the address for button presses itself, so the key press below must arrive at
    // "/p?q" and not at "/".
    tv.Answer("getPointerInputSocket", R"("payload":{"socketPath":"wss://127.0.0.1:3001/p?q"})");
    start(saved("k1"));
    // The first connection has already saved the new key and pinned the certificate, although the
    // account began with k1 and no fingerprint.
    EXPECT_EQ(home.AccountsText(), saved("k2", kit::ServerFingerprint));

    const struct {
        iid to;
        int value;
        const char* want;
    } cases[] = {
        {power, 0, "turnOff null"},
        {input, 2, R"(switchInput {"inputId":"HDMI_2"})"},
        {volume, 7, R"(setVolume {"volume":7})"},
        {mute, 1, R"(setMute {"mute":true})"},
        {buttons, 1, "volumeDown null"},
        {key, 8, R"(/p?q "type:button\nname:ENTER\n\n")"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(write(c.to, c.value), "ok");
        EXPECT_TRUE(tv.Heard.Await(c.want)) << c.want;
    }

    // Input 5 and key 13 have nothing to match on the TV: the write is accepted, but nothing is
    // sent. The log is emptied first, and since the clock stands still no poll can add to it.
    tv.Heard.Take();
    EXPECT_EQ(write(input, 5) + write(key, 13), "okok");
    EXPECT_EQ(tv.Heard.Text(), "");
    home.Clock.AwaitTimer(2s);
    home.Clock.Advance(2s);
    EXPECT_TRUE(tv.Heard.Await("getPowerState"));
}

// In standby the request would turn the TV on.
TEST_F(LG, OffIsSentOnlyToATVThatIsOn) {
    constexpr auto refusal = R"("type":"error","error":"404 no such service")";
    constexpr auto noApp = R"("payload":{"appId":""})";
    const std::tuple<const char*, const char*, const char*, size_t> cases[] = {
        {R"("payload":{"state":"Active Standby"})", noApp, "0", 0},
        {R"("payload":{"state":"Suspend"})", noApp, "0", 0},
        {R"("payload":{"state":"Screen Saver"})", noApp, "1", 1},
        {R"("payload":{"state":"Screen Off"})", noApp, "1", 1},
        {refusal, noApp, "0", 0},
        {refusal, R"("payload":{"appId":"com.webos.app.hdmi1"})", "1", 1},
        {refusal, R"("payload":{})", "1", 1},
        {refusal, refusal, "1", 1},
    };
    // The TV is on at the first poll, and its answers change only afterwards, so the driver's last
    // known state is out of date when the write comes. What is sent must therefore follow from a
    // fresh question to the TV. The second start then reads what a new poll makes of the same
    // answers.
    for (const auto& [state, app, shown, sent] : cases) {
        fakeTV tv(3000, Security::Plain);
        start(saved("k2"));
        tv.Answer("getForegroundAppInfo", app);
        tv.Answer("getPowerState", state);  // by its own remote
        EXPECT_EQ(write(power, 0), "ok");
        EXPECT_EQ(tv.Heard.Count("turnOff"), sent) << state << app;
        start(saved("k2"));
        EXPECT_EQ(read(power), shown) << state << app;
    }
}

TEST_F(LG, APollThatFindsNothingNewUndoesNoWrite) {
    fakeTV tv(3000, Security::Plain);
    start(saved("k2"));
    const auto firstPoll = status().LastOK;
    // The lambda below copies the real handler before it is replaced; calling `onWrite` from
    // inside would call the lambda itself without end. It lets a whole poll finish after the TV
    // has taken the volume but before the write returns. That poll still reads 0, as the one
    // before did, and must not overwrite the 7.
    auto& onWrite = accessory().Services[2]->Char(hap::characteristic::Volume)->OnWrite;
    onWrite = [&, send = onWrite](const hap::Value& level) {
        auto sent = send(level);
        home.Clock.AwaitTimer(2s);
        home.Clock.Advance(2s);
        EXPECT_TRUE(kit::Eventually([&] { return status().LastOK != firstPoll; }));
        return sent;
    };
    EXPECT_EQ(write(volume, 7), "ok");
    EXPECT_EQ(read(volume), "7");
}

// The first poll after the write still finds hdmi1, the second finds hdmi2 and the third finds
// hdmi3. Only the written 2 and the real change to 3 may reach Home, so an event "18=1" in between
// would fail the test.
TEST_F(LG, ATVThatTakesSomeSecondsToSwitchShowsNoOldInput) {
    fakeTV tv(3000, Security::Plain);
    tv.Answer("getForegroundAppInfo", R"("payload":{"appId":"com.webos.app.hdmi1"})");
    start(saved("k2"));
    kit::Events events(accessory());
    EXPECT_EQ(write(input, 2), "ok");
    for (const char* const next : {"hdmi2", "hdmi3"}) {
        home.Clock.AwaitTimer(2s);
        home.Clock.Advance(2s);
        const auto now = home.Clock.Now().Wall;
        // The answer may change only after this poll has read the old one, so the test waits until
        // the last success carries the present time.
        ASSERT_TRUE(kit::Eventually([&] { return status().LastOK == now; }));
        tv.Answer("getForegroundAppInfo",
                  Format(R"("payload":{{"appId":"com.webos.app.{}"}})", next));
    }
    home.Clock.AwaitTimer(30s);
    home.Clock.Advance(30s);
    EXPECT_TRUE(events.Await("18=3"));
    EXPECT_EQ(events.Take(), "18=2 18=3");
}

TEST_F(LG, IsOKOnlyAfterAnAnswer) {
    startWithout(saved("k2"));
    EXPECT_EQ(status().State, health::State::Starting) << "it may be off, or not there at all";

    fakeTV tv(3000, Security::Plain);
    // The TV answers the power request and then goes silent. After the limit of 10 seconds the
    // poll ends, and the one answer is enough for OK.
    tv.Answer("getVolume", "");  // the TV turns off meanwhile
    home.Clock.AwaitTimer(20s);  // the next poll
    home.Clock.Advance(20s);
    ASSERT_TRUE(tv.Heard.Await("getVolume"));
    home.Clock.Advance(10s);
    EXPECT_TRUE(kit::Eventually([&] { return status().State == health::State::OK; }));
}

// After the owner has declined, neither the write nor a later poll may register again, or the
// prompt would keep coming back on the screen. The log must hold just one registration.
TEST_F(LG, TheOwnerIsAskedOnlyOnce) {
    fakeTV tv(3000, Security::Plain);
    tv.Answer("register", R"("type":"error","error":"403 declined")");
    start(saved("k1"));
    EXPECT_EQ(write(volume, 7), "-70402");
    const auto firstPoll = status().LastFail;
    home.Clock.AwaitTimer(2s);
    home.Clock.Advance(30s);
    EXPECT_TRUE(kit::Eventually([&] { return status().LastFail != firstPoll; }));
    EXPECT_EQ(tv.Heard.Text(), "register \"k1\"\n");
    // Equal counts mean that the refused write adds no line of its own: the refusal is logged only
    // with the failed polls.
    EXPECT_EQ(home.Log.Count("wasn't accepted"), home.Log.Count("polls failed"));
}

TEST_F(LG, ATVThatRefusesByItselfIsAskedAgain) {
    fakeTV tv(3000, Security::Plain);
    // No prompt is shown, so nobody has declined and asking again disturbs no one. That is why
    // this refusal, unlike the owner's, is tried again after 30 seconds.
    tv.AsksItsOwner = false;
    tv.Answer("register", R"("type":"error","error":"403 rejected")");
    EXPECT_EQ(kit::CardFlow(home.Card("lgwebos"))
                  .Submit({{"ip", "127.0.0.1"}, {"mac", "a8:23:fe:01:02:03"}}),
              "error: the TV itself refused to pair: 403 rejected");
    start(saved("k1"));
    EXPECT_EQ(read(power), "-70402");

    // The reply brings no new key, and the TV must still count as registered.
    tv.Answer("register", R"("type":"registered","payload":{})");  // after a firmware update
    home.Clock.AwaitTimer(30s);
    home.Clock.Advance(30s);
    EXPECT_TRUE(kit::Eventually([&] { return read(power) == "1"; }));
}

TEST_F(LG, ADeadConnectionIsReplaced) {
    auto tv = std::make_unique<fakeTV>(3000, Security::Plain);
    Access stored{.IP = "127.0.0.1", .Token = "k2"};
    // The second member is asked for the latest access when the client connects again. This is how
    // k3 gets used although the client was made with k2.
    Client client({stored, [&] { return stored; }});
    EXPECT_TRUE(client.Request(context, "a/first"));
    // The old TV has to go first, since both use port 3000. The client isn't told, so its next
    // request meets a dead connection and must replace it within the same call.
    tv.reset();
    tv = std::make_unique<fakeTV>(3000, Security::Plain);
    stored.Token = "k3";  // a person has added the TV again
    EXPECT_TRUE(client.Request(context, "a/second"));
    EXPECT_EQ(tv->Heard.Text(), "register \"k3\"\nsecond null\n");
}

// The account keeps its id while its address, key and MAC address change in the store. The running
// driver must take up all three without a restart; turning on needs the new MAC address, as the
// old account had none.
TEST_F(LG, ATVThatIsAddedAgainAtAnotherAddressWorksAtOnce) {
    startWithout(R"({"lgwebos":[{"id":"a823fe010203","ip":"127.0.0.2","client_key":"k1"}]})");
    const fakeTV tv(3000, Security::Plain);
    home.SetAccounts(saved("k2"));
    EXPECT_EQ(write(volume, 1), "ok");
    EXPECT_EQ(write(power, 1), "ok");
    EXPECT_EQ(home.Log.Count("no MAC address saved"), 0);
}

// The pin "00" fits no certificate. With only the plain port open the driver must refuse to
// connect unencrypted, and with TLS it must refuse the other certificate. The empty logs show that
// k1 was sent to neither. Saving the account again without a pin lets the next write through.
TEST_F(LG, WithAPinOnlyTheTVGetsTheKey) {
    const fakeTV plain(3000, Security::Plain);
    start(saved("k1", "00"));
    EXPECT_EQ(status().Err, ErrNotEncrypted.Text);

    const fakeTV impostor(3001, Security::Tls);
    start(saved("k1", "00"));
    EXPECT_EQ(status().Err, Format("lgwebos: 127.0.0.1: {}", ErrCertificateChanged.Text));
    EXPECT_EQ(write(volume, 1), "-70402");
    EXPECT_EQ(plain.Heard.Text() + impostor.Heard.Text(), "");

    home.SetAccounts(saved("k2"));  // a person has added the TV again
    EXPECT_EQ(write(volume, 1), "ok");
}

}  // namespace
}  // namespace tarnwel::lgwebos
