/*
 * Checks the driver from the parsing of single entities up to whole conversations with a board.
 * The Ratgdo fixture runs the real driver against a fake web and a fake clock: a test sets the
 * board's answers, starts the helper, and then compares characteristic values, requested URLs,
 * saved accounts or the last failure. Time moves only when a test advances the clock, so pauses
 * and timeouts can be checked to the second. The driver works on threads of its own, so tests wait
 * with Eventually or AwaitTimer before they look.
 */
#include "internal/drivers/ratgdo/driver.h"

#include <gtest/gtest.h>

#include <thread>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "internal/drivers/ratgdo/account.h"
#include "tests/kit/driver/driver.h"
#include "tests/kit/interface.h"

namespace tarnwel::ratgdo {
namespace {

using namespace std::chrono_literals;
using kit::Reply;

// Takes the members of a JSON object without their braces: the triple braces give one literal pair
// around them. The empty line at the end completes the event; without it the parser would drop the
// event.
std::string state(std::string_view members) {
    return Format("event: state\r\ndata: {{{}}}\r\n\r\n", members);
}

// How stock firmware begins the event stream, and then the state of its door.
std::string greeting(std::string_view title) {
    // The door's state comes after the title, so whoever stops reading at the title doesn't learn
    // it.
    return Format("event: ping\r\ndata: {{\"title\":\"{}\",\"ota\":true}}\r\n\r\n", title) +
           state(R"("id":"cover-door","state":"OPEN")") + "event: ping\r\ndata: \r\n\r\n";
}

// Each wanted text is the kind, a space and the path, so a leading space means that the entity has
// no kind. Only the first separator splits: "garage-obstruction" stays whole. A switch named
// garage_door is no door, because the part before the separator counts too. Slashes and question
// marks in a name are escaped, so that a name can't lead to another path.
TEST(Entity, KindAndPath) {
    const char* cases[][2] = {
        {"cover-garage_door", "door /cover/garage_door"},
        {"cover/Garage Door", "door /cover/Garage%20Door"},
        {"binary_sensor-garage-obstruction", "obstruction /binary_sensor/garage-obstruction"},
        {"lock/Remote-Lockout", "lock /lock/Remote-Lockout"},
        {"switch-garage_door", " /switch/garage_door"},
        {"cover/../x?y", " /cover/..%2Fx%3Fy"},
        {"door", " //"},
    };
    for (const auto& [identity, want] : cases) {
        const auto entity = ParseEntity(identity);
        EXPECT_EQ(Format("{} {}", entity.Kind(), entity.Path()), want);
    }
}

// The examples of RFC 2617 and RFC 7616.
TEST(Login, AnswersTheServersChallenge) {
    const struct {
        const char* challenge;
        const char* password;
        const char* nonce;
        const char* want;
    } cases[] = {
        {R"(Basic realm="Login Required")", "pw", "", "Basic TXVmYXNhOnB3"},
        {R"(Digest realm="testrealm@host.com", qop="auth,auth-int", )"
         R"(nonce="dcd98b7102dd2f0e8b11d0f600bfb0c093", opaque="5ccc069c403ebaf9f0171e9517f40e41")",
         "Circle Of Life", "0a4f113b", "6629fae49393a05397450978507c4ef1"},
        {R"(digest realm="http-auth@example.org", qop="auth, auth-int", algorithm=SHA-256, )"
         R"(nonce="7ypf/xlj9XXwfDPEoM4URrv/xwf94BcCAzFZH4GiTo0v")",
         "Circle of Life", "f2/wE4q74E6zIJEtWaHKaf5wv/H5QzzpXusqGemxURZJ",
         "753927fa0e85d155564e2e272a28d1802ca10daf4496794697cf8db5856cb6c1"},
    };
    // `nonce` is the client's own, which is passed in here so that the digest can be foreseen. The
    // wanted text is only searched for, since a digest answer has further fields around it.
    for (const auto& c : cases) {
        const auto answer =
            Authorization({"Mufasa", c.password}, c.challenge, "GET", "/dir/index.html", c.nonce);
        EXPECT_NE(answer.find(c.want), std::string::npos) << answer;
    }
}

TEST(Events, AreParsedFromTheStream) {
    // Each line has about a thousand characters and passes the limit for lines. Only their sum,
    // over 2 MiB in one event, is too long.
    std::string endless = "event: state\n";
    while (endless.size() < (2 << 20)) endless += "data: " + std::string(1000, ' ') + "\n";
    // `want` is the ID of each reported state, each followed by a space, and then the reason for
    // the end. In the second case an event without data, one without a name, one of another type
    // and one with broken JSON are all skipped, and the stream goes on to "b". An event cut off
    // before its empty line is dropped.
    const struct {
        const char* name;
        std::string stream;
        const char* want;
    } cases[] = {
        {"two lines of data", ": hi\nretry: 3\nevent:state \ndata:{\"id\":\ndata: \"a\"}\n\n",
         "a ratgdo: the event stream ended"},
        {"nothing of use, then one",
         "event: state\n\ndata: {\"id\":\"x\"}\n\nevent: log\ndata: {\"id\":\"y\"}\n\n" +
             state("nonsense") + state(R"("id":"b")"),
         "b ratgdo: the event stream ended"},
        {"an event without its end", "event: state\ndata: {\"id\":\"a\"}\n",
         "ratgdo: the event stream ended"},
        {"a line without end", std::string(2 << 20, 'x'), "line too long"},
        {"data without end", endless, "ratgdo: event too long"},
    };
    kit::FakeClock clock;
    for (const auto& c : cases) {
        std::string got;
        const auto why = ReadEvents(Context::Root(clock), *kit::MemoryStream::Of(AsBytes(c.stream)),
                                    [&](const EntityState& one) { got += one.ID + ' '; });
        EXPECT_EQ(got + why.Text(), c.want) << c.name;
    }
}

class Ratgdo : public testing::Test {
protected:
    // Starts with a board that sends these events and disconnects. Returns the values.
    std::string after(const std::string& events) {
        // Stopping first gives each call a new Device, which knows nothing yet about its door.
        home.Stop();
        home.Log.Take();
        home.SetAccounts(R"({"ratgdo":[{"id":"1","host":"::1","mac":"aa:bb:cc:00:11:22",)"
                         R"("features":["lock","light"]}]})");
        // An address answers for all paths below it, so this also serves the commands. The longer
        // one for the events takes precedence.
        home.Web.Answer("http://[::1]/", Reply(""));
        home.Web.Answer("http://[::1]/events", Reply(events));
        EXPECT_EQ(home.Start(), "ok");
        // The end of the stream is reported as a failure, and only after all its events were
        // applied. So once there is a failure, the values are final.
        EXPECT_TRUE(kit::Eventually([&] { return !why().empty(); }));
        // Drops the requests of the connection itself, so that write lists only its own.
        home.Web.TakeRequests();
        return kit::ValuesText(*home.Running.Accessories.at(0));
    }

    std::string why() const { return home.Health->List().at(0).Err; }  // the last failure

    // Returns the result of the write and then the URLs it caused. A bare "-70402" therefore means
    // that it failed without asking the board.
    std::string write(uint64_t iid, const hap::Value& value) {
        auto said = kit::WriteCharacteristic(*home.Running.Accessories.at(0), iid, value);
        for (const auto& request : home.Web.TakeRequests()) said += " " + request.Url;
        return said;
    }

    kit::DriverHome home{Driver()};
};

TEST_F(Ratgdo, FollowsTheBoard) {
    // 33 and 34 are the door's current and target state, 35 the obstruction, 37 the fault, 49 the
    // light, 65 and 66 the lock's current and target state. An open door at position 0.4 counts as
    // stopped (4), and its target keeps the initial 1. The operation OPENING outranks the state
    // CLOSED. "ajar" can't be read, so the initial values and the fault remain. A value of true
    // outranks the state OFF, but the number 0 doesn't outrank "on".
    const char* cases[][2] = {
        {R"("id":"cover-door","state":"OPEN","position":1)", "33=0 34=0 35=false"},
        {R"("id":"cover-door","state":"OPEN","position":0.4)", "33=4 34=1 35=false"},
        {R"("id":"cover-door","state":"CLOSED","current_operation":"OPENING")", "33=2 34=0"},
        {R"("id":"cover-door","state":"ajar")", "33=1 34=1 35=false 37=1"},
        {R"("id":"binary_sensor-obstruction","state":"OFF","value":true)", "35=true"},
        {R"("id":"light-7","name_id":"light/Light","state":"on","value":0)", "49=true"},
        {R"("id":"lock-lock","state":"JAMMED")", "65=2 66=0"},
        {R"("id":"lock-lock","state":"LOCKED")", "65=1 66=1"},
    };
    for (const auto& [members, want] : cases) {
        const auto values = after(state(members));
        EXPECT_NE(values.find(want), values.npos) << members << " gave " << values;
    }
}

TEST_F(Ratgdo, ABoardThatHasJustStartedSaysOpenOfAClosedDoor) {
    // Without this first connection the door would be unknown, and then "open" is believed at
    // once, as in FollowsTheBoard.
    after(state(R"("id":"cover-door","state":"CLOSED")"));
    const auto open = state(R"("id":"cover-door","state":"OPEN","current_operation":"IDLE")");
    // In the first case the obstruction comes after "open", so 35=true proves that "open" was read
    // and held back. In the second, OPENING follows in the same connection and ends the doubt at
    // once.
    const struct {
        std::string events;
        const char* want;
    } cases[] = {
        {open + state(R"("id":"binary_sensor-obstruction","value":true)"), "33=1 34=1 35=true"},
        {open + state(R"("id":"cover-door","current_operation":"OPENING")"), "33=2 34=0"},
    };
    for (const auto& c : cases) {
        home.Web.Answer("http://[::1]/events", Reply(c.events));
        // Waits until the driver has set its timer for the next connection. Advancing earlier
        // would miss it.
        home.Clock.AwaitTimer(2s);
        home.Clock.Advance(2s);  // the next connection
        EXPECT_TRUE(kit::Eventually([&] {
            return kit::ValuesText(*home.Running.Accessories.at(0)).starts_with(c.want);
        })) << c.want;
    }
}

TEST_F(Ratgdo, ADoorThatWasOpenedMeanwhileIsOpenThoughAllConnectionsAreShort) {
    after(state(R"("id":"cover-door","state":"CLOSED")"));
    home.Web.Answer("http://[::1]/events", Reply(state(R"("id":"cover-door","state":"OPEN")")));
    const auto begin = home.Clock.Now().Mono;
    EXPECT_TRUE(kit::Eventually([&] {
        // Every connection ends right after "open", so no single one lasts ten seconds. The steps
        // of one second keep the pauses too short for a restart, so they count towards the ten.
        home.Clock.Advance(1s);
        return kit::ValuesText(*home.Running.Accessories.at(0)).starts_with("33=0 34=0");
    }));
    // The doubt can't begin before `begin`, so an earlier "open" would mean that it was cut short.
    EXPECT_GE(home.Clock.Now().Mono - begin, 10s);
}

TEST_F(Ratgdo, ABoardThatStartsAgainAndAgainDoesntOpenAClosedDoor) {
    after(state(R"("id":"cover-door","state":"CLOSED")"));
    // The four seconds pass between the end of one stream and the first word of the next. That is
    // more than the three a restart takes, so each pause is left out of the count and the door
    // stays closed however often this repeats.
    home.Web.Handle("http://[::1]/events", [&](const auto&, const auto&) {
        home.Clock.Advance(4s);  // it has had no power
        return Reply(state(R"("id":"cover-door","state":"OPEN")"));
    });
    EXPECT_TRUE(kit::Eventually([&] {
        home.Clock.AwaitTimer(1s);
        home.Clock.Advance(1s);
        return home.Web.Requests().size() >= 8;
    }));
    EXPECT_TRUE(kit::ValuesText(*home.Running.Accessories.at(0)).starts_with("33=1 34=1"));
}

TEST_F(Ratgdo, ATapDuringMotionStopsTheDoor) {
    // The report has no state, only an operation, and that is enough to know that the door is
    // closing. Commands use the name_id for the path where there is one, not the id.
    after(
        state(R"("id":"cover-door","name_id":"cover/Garage Door","current_operation":"CLOSING")"));
    // Open is against the motion and becomes "stop". Close is in its direction and goes out as it
    // is.
    EXPECT_EQ(write(34, 0), "ok http://[::1]/cover/Garage%20Door/stop");
    EXPECT_EQ(write(34, 1), "ok http://[::1]/cover/Garage%20Door/close");
    EXPECT_EQ(write(49, true), "-70402");  // no light was reported

    // From here on the board refuses its commands. The log names the entity as the board does, not
    // escaped as in the URL.
    home.Web.Answer("http://[::1]/", Reply("", 404));
    EXPECT_EQ(write(34, 1).substr(0, 6), "-70402");
    EXPECT_EQ(home.Log.Last(),
              "ratgdo: door close: ratgdo: cover/Garage Door close: 404 Not Found");
}

TEST_F(Ratgdo, CommandsGoOneAfterTheOtherInHomesOrder) {
    after(state(R"("id":"cover-door","state":"CLOSED")"));
    std::string story;
    Signal opened;
    Thread other;
    // The second write starts while the first is still being answered, and the pause gives it time
    // to overtake. It must wait for its turn, so "opened" comes before "close" in the story.
    home.Web.Handle("http://[::1]/cover/door/open", [&](const Context&, const auto&) {
        story += "open ";
        // Only the "ok" is compared, because both writes collect URLs from the same list and
        // either may take the other's.
        other = Thread("other phone", [&] { EXPECT_EQ(write(34, 1).substr(0, 2), "ok"); });
        std::this_thread::sleep_for(20ms);
        story += "opened ";
        return Reply("");
    });
    home.Web.Handle("http://[::1]/cover/door/close", [&](const Context& context, const auto&) {
        // Holds the answer to "close" back until the first write has returned, so that the second
        // is surely the last to end.
        story += "close";
        EXPECT_TRUE(opened.Wait(context));  // the last write to end decides what Home shows
        return Reply("");
    });
    write(34, 0);
    opened.Set();
    other.Join();
    EXPECT_EQ(story, "open opened close");
    EXPECT_TRUE(kit::ValuesText(*home.Running.Accessories.at(0)).starts_with("33=1 34=1"));
}

TEST_F(Ratgdo, ASceneWaitsForASilentBoardOnlyOnce) {
    after(state(R"("id":"cover-door","state":"CLOSED")") + state(R"("id":"light-light")"));
    // Commands now time out, while the event stream keeps its own answer.
    home.Web.Answer("http://[::1]/", ErrTimeout);
    EXPECT_EQ(write(34, 0), "-70402 http://[::1]/cover/door/open");
    // No URL follows: the light fails at once because the door has just timed out.
    EXPECT_EQ(write(49, true), "-70402");
    EXPECT_EQ(write(34, 0), "-70402 http://[::1]/cover/door/open") << "the door has its own try";
    // The silence lasts three seconds and is over exactly at its end, so the light is sent to the
    // board again.
    home.Clock.Advance(3s);
    EXPECT_EQ(write(49, true).substr(0, 19), "-70402 http://[::1]");
}

TEST_F(Ratgdo, AnotherBoardAtTheAddressIsLeftAlone) {
    const auto door = state(R"("id":"cover-door","state":"OPEN")");
    const auto mac = [](const std::string& address) {
        return state(Format(R"("id":"text_sensor-mac_address","state":"{}")", address));
    };
    // Upper and lower case don't matter when the addresses are compared.
    EXPECT_TRUE(after(door + mac("AA:BB:CC:00:11:22")).starts_with("33=0 34=0"));
    // The second board's door is open too, yet the accessory keeps its initial values and the
    // fault. The write then ends without a URL, so the stranger gets no command.
    EXPECT_TRUE(after(door + mac("AA:BB:CC:00:11:33")).starts_with("33=1 34=1 35=false 37=1"));
    EXPECT_EQ(write(34, 0), "-70402");
    EXPECT_EQ(why(),
              "another device answers at its address: aa:bb:cc:00:11:33, not aa:bb:cc:00:11:22");
}

// Checks how the end of a title identifies a board. An account without "told_mac" is compared with
// its saved address and then learns what the title tells. A title without an address is saved as
// an empty text, which "none" would tell apart from nothing saved. Behind a repeater the saved
// address is the repeater's, so only "told_mac" can show that another board answers.
TEST_F(Ratgdo, ABoardIsKnownByTheEndOfItsTitle) {
    const char* older = R"("mac":"aa:bb:cc:a1:b2:c3")";
    const char* behindRepeater = R"("mac":"dd:dd:dd:dd:dd:dd","told_mac":"a1:b2:c3")";
    const struct {
        const char* saved;
        const char* title;
        const char* want;  // the saved "told_mac", or why the board is refused
    } cases[] = {
        {older, "ratgdo32 a1b2c3", "a1:b2:c3"},
        {older, "My Garage", ""},
        {older, "ratgdo32 d4e5f6", "another device answers at its address: d4:e5:f6, not a1:b2:c3"},
        {behindRepeater, "ratgdo32-A1B2C3", "a1:b2:c3"},
        {behindRepeater, "ratgdo32 d4e5f6",
         "another device answers at its address: d4:e5:f6, not a1:b2:c3"},
    };
    for (const auto& c : cases) {
        home.Stop();
        home.SetAccounts(Format(R"({{"ratgdo":[{{"id":"1","host":"::1",{}}}]}})", c.saved));
        home.Web.Answer("http://[::1]/events", Reply(greeting(c.title)));
        EXPECT_EQ(home.Start(), "ok");
        EXPECT_TRUE(kit::Eventually([&] { return !why().empty(); }));
        // The end of the stream is the normal outcome here. Any other failure is a refusal.
        const bool isRefused = why() != "ratgdo: the event stream ended";
        const auto saved = Accounts.Load(home.World)->at(0).ToldMAC;
        EXPECT_EQ(isRefused ? why() : saved.value_or("none"), c.want) << c.title;
    }
}

TEST_F(Ratgdo, ABoardWithANewTitleIsKnownAtOnceIfTheNetworkShowsItsAddress) {
    const kit::Interface lan("eth0");
    lan.Change("neigh add 10.7.0.8 lladdr aa:bb:cc:a1:b2:c3");
    lan.Change("neigh add 10.7.0.9 lladdr dd:dd:dd:dd:dd:dd");
    // `want` says whether Confirm stops listening early, which shows as ErrTimeout in the context
    // of its request. It may do so when the network shows the saved address, whatever the title
    // says. In the last case the network shows another one, so the stream must be heard to its
    // end.
    const struct {
        const char* host;
        const char* told;
        const char* title;
        bool want;
    } cases[] = {
        {"10.7.0.8", "", "ratgdo32 a1b2c3", true},
        {"10.7.0.8", "a1:b2:c3", "My Garage", true},
        // The title may be a copy, which the board's sensor then shows.
        {"10.7.0.9", "aa:bb:cc:a1:b2:c3", "ratgdo32 a1b2c3", false},
    };
    for (const auto& c : cases) {
        std::optional<Context> listening;
        home.Web.Handle(Format("http://{}/", c.host), [&](const Context& context, const auto&) {
            listening = context;
            return Reply(greeting(c.title));
        });
        const Client client(home.World, c.host, {});
        EXPECT_TRUE(client.Confirm(Context::Root(home.Clock), "aa:bb:cc:a1:b2:c3", c.told));
        EXPECT_EQ(Is(listening->Cause(), ErrTimeout), c.want) << c.title;
    }
}

// Its sensor may still show that it is another board.
TEST_F(Ratgdo, ABoardIsHeardOutIfOneOfTwoNetworkCardsShowsAnotherAddress) {
    const std::string saved = "aa:bb:cc:a1:b2:c3", other = "aa:bb:cc:d4:e5:f6";
    const kit::Interface cards[] = {kit::Interface("eth0"), kit::Interface("eth1")};
    std::optional<Context> listening;
    home.Web.Handle("http://10.7.0.8/", [&](const Context& context, const auto&) {
        listening = context;
        return Reply(greeting("My Garage"));
    });
    const Client client(home.World, "10.7.0.8", {});
    for (const bool isFirst : {true, false}) {  // the system lists them in any order
        cards[0].Change("neigh replace 10.7.0.8 lladdr " + (isFirst ? saved : other));
        cards[1].Change("neigh replace 10.7.0.8 lladdr " + (isFirst ? other : saved));
        (void)client.Confirm(Context::Root(home.Clock), saved, "a1:b2:c3");
        EXPECT_FALSE(Is(listening->Cause(), ErrTimeout));
    }
}

TEST_F(Ratgdo, ASecondBoardWithTheSameTitleIsRefusedButOneThatHasMovedIsnt) {
    const auto add = [&](const std::string& host) {
        // The output begins with the password prompt, so the outcome is what follows its "): ".
        // The empty line typed means no password.
        const auto said = home.Run({"add", "-host", host, "-name", "Barn"}, "\n");
        return std::string(Trim(said.substr(said.find("): ") + 3)));
    };
    for (const char* host : {"192.0.2.1", "192.0.2.2"}) {
        // Both addresses answer with the same title, as two boards with one configuration would.
        home.Web.Answer(Format("http://{}/", host), Reply(greeting("ratgdo32 a1b2c3")));
    }
    EXPECT_TRUE(add("192.0.2.1").starts_with("saved"));
    EXPECT_EQ(home.Web.TakeRequests().size(), 1) << "nobody else is asked about the first board";
    EXPECT_TRUE(
        add("192.0.2.2")
            .starts_with(
                "error: this ratgdo can't be told from the one at 192.0.2.1. Give it the title"));

    // Now the first address is silent, so the second counts as the same board after a move. The
    // saved entry gets the new address instead of a companion.
    home.Web.Answer("http://192.0.2.1/", ErrTimeout);
    EXPECT_TRUE(add("192.0.2.2").starts_with("saved"));
    EXPECT_EQ(Accounts.Load(home.World)->size(), 1);
}

TEST_F(Ratgdo, AddingAgainKeepsIDNameAndPassword) {
    const auto told = state(R"("id":"cover-door")") + state(R"("id":"lock-lock")") +
                      state(R"("id":"text_sensor-mac_address","state":"AA:BB:CC:00:11:22")");
    // Accepts one certain password and answers 401 to everything else, including no password at
    // all.
    home.Web.Handle("http://a/", [&](const Context&, const http::ClientRequest& request) {
        return Reply(told, request.Headers.Get("Authorization") == "Basic OnB3" ? 200 : 401);
    });
    // Joins the first event and the last one of `told`, which leaves out the lock in the middle.
    // This board asks for no password.
    home.Web.Answer("http://b/", Reply(told.substr(0, told.find("event: state", 1)) +
                                       told.substr(told.rfind("event: state"))));  // no lock
    home.Web.Answer("http://lamp/", Reply(state(R"("id":"light-light")")));
    const auto add = [&](const std::string& host, const std::string& name, const char* typed) {
        const auto said = home.Run({"add", "-host", host, "-name", name}, typed);
        return std::string(Trim(said.substr(said.find("): ") + 3)));
    };

    // All three attempts must fail without saving anything: no password for a board that wants
    // one, a device without a door, and a host that would change the URL.
    EXPECT_EQ(add("a", "", ""), "error: the ratgdo wants its web password; type it and try again");
    EXPECT_EQ(add("lamp", "", ""), "error: no ratgdo garage door answers at lamp");
    EXPECT_EQ(add("a?x=", "", "pw\n"), R"(error: "a?x=" isn't an IP address)");
    EXPECT_EQ(home.AccountsText(), "");

    EXPECT_TRUE(add("a", " Barn ", "pw\n").starts_with("saved Barn at a;"));
    // Nothing typed keeps the saved name, and the saved password still opens the board.
    EXPECT_TRUE(add("a", "", "\n").starts_with("saved Barn at a;"));
    EXPECT_TRUE(add("b", "", "\n").starts_with("saved Barn at b;"));
    // The move to b keeps the ID, the name and also the lock, although b reports none.
    EXPECT_EQ(home.AccountsText(), R"({"ratgdo":[{"id":"aabbcc001122","host":"b","name":"Barn",)"
                                   R"("mac":"aa:bb:cc:00:11:22","told_mac":"aa:bb:cc:00:11:22",)"
                                   R"("features":["lock"]}]})")
        << "whoever asks for no password inherits none";
}

TEST_F(Ratgdo, ThePasswordIsNeverSentInTheClearToABoardThatHasAskedForDigest) {
    // The handler reads this by reference, so changing it later changes what the same board asks
    // for.
    std::string challenge = R"(Digest realm="ratgdo", nonce="1", qop="auth")";
    std::string heard;
    home.Web.Handle("http://[::1]/", [&](const Context&, const http::ClientRequest& request) {
        const auto said = request.Headers.Get("Authorization");
        // Notes just the scheme of each request, followed by a semicolon. A lone semicolon is a
        // request without credentials.
        heard += said.substr(0, said.find(' ')) + ";";
        auto answer =
            Reply(state(R"("id":"cover-door","state":"CLOSED")"), said.empty() ? 401 : 200);
        answer.Headers.Set("WWW-Authenticate", challenge);
        return answer;
    });
    const auto add = [&] { return home.Run({"add", "-host=::1"}, "pw\n"); };
    EXPECT_NE(add().find("saved Garage Door"), std::string::npos);
    // The first request carries nothing, and only the challenge brings out the digest.
    EXPECT_EQ(std::exchange(heard, ""), ";Digest;");

    home.SetAccounts(R"({"ratgdo":[{"id":"1","host":"::1","password":"pw"}]})");  // older
    EXPECT_EQ(home.Start(), "ok");
    // The account was saved without a note of Digest. The running driver adds it once the board
    // has asked for it and told its door's state.
    EXPECT_TRUE(kit::Eventually([&] { return Accounts.Load(home.World)->at(0).Login.Digest; }));
    home.Stop();
    heard.clear();

    // The same address now asks for Basic, which would reveal the password. Both adding again and
    // the running driver must refuse.
    challenge = R"(Basic realm="Login Required")";
    EXPECT_NE(add().find("in the clear"), std::string::npos);
    EXPECT_EQ(home.Start(), "ok");
    EXPECT_TRUE(kit::Eventually([&] { return !why().empty(); }));
    EXPECT_EQ(why(), ErrInClear.Text);
    // One request from each of the two, both without credentials.
    EXPECT_EQ(heard, ";;");
}

}  // namespace
}  // namespace tarnwel::ratgdo
