/*
 * Tests the add pages from outside: nearly every test sends requests to a kit::WebPage and reads
 * the answer, the log or the saved settings, and only AtHome is called directly. The fixture's
 * cards share signIn, a flow of two steps. begin() posts the first step and returns the flow's
 * token, and finish() posts that token with the right code, so a test can change something in
 * between. Tests outside the fixture configure a card for the one rule they check. Callbacks
 * capture locals by reference, so assigning to a local changes what the next request sees.
 */
#include <gmock/gmock.h>

#include "internal/ui/pages/pages.h"
#include "platform/files/files.h"
#include "tests/kit/page/page.h"

namespace tarnwel::ui::pages {
namespace {

using namespace std::chrono_literals;
using cards::Input;
using cards::StepResult;
using kit::TextOf;
using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

// The same answer is expected for a token that is too old, pushed out, used up, posted to another
// card or ended by signing out.
constexpr auto forgotten = "That took too long, so the helper forgot what you typed.";

// Asks for a sign-in, then for the code "42".
Result<StepResult> signIn(const Context&, int step, const cards::Submitted& form,
                          cards::Carried& carried) {
    // The second post brings only the token and the code, so the email has to travel in `carried`
    // to reach the last result.
    if (step == 0) {
        // The angle brackets let a test see that error texts are escaped in the page.
        if (form.Get("password") != "right") return Error("wrong <password>");
        carried["who"] = form.Get("email");
        // Having Fields makes this a result that asks; the one at the end has none, which finishes
        // the flow. Link repeats what was posted, so that a test can choose it.
        return StepResult{.Prompt = "Type the code.",
                          .Fields = {{{.Name = "code", .Label = "Code", .Type = Input::Code}}},
                          .Link = form.Get("link")};
    }
    if (form.Get("code") != "42") return Error("wrong code");
    return StepResult{.Found = {"Lamp of " + carried["who"]}};
}

// "hall" starts ticked and "den" doesn't, so a post with only "den" shows whether the form keeps
// the person's choice or returns to the defaults.
cards::Integration lamps(std::string id = "lamps") {
    return {.ID = std::move(id),
            .Name = "Lamps",
            .Fields = {{.Name = "email", .Type = Input::Email},
                       {.Name = "password", .Type = Input::Password},
                       {.Name = "room",
                        .Type = Input::Checks,
                        .Options = {{"hall", "Hall", true}, {"den", "Den"}}}},
            .Submit = signIn};
}

// Relies on the hidden field having its name right before its value, and on tokens of 32
// characters. An empty result means that the page continues no flow.
std::string tokenOf(const http::Response& answer) {
    constexpr std::string_view before = R"(name="token" value=")";
    const auto at = answer.Body.find(before);
    return at == std::string::npos ? "" : answer.Body.substr(at + before.size(), 32);
}

class AddTest : public testing::Test {
protected:
    // Two cards with the same steps: begin() and finish() use the first, while the second receives
    // a stray token or gets a Submit of its own.
    AddTest() { page.Config.Integrations = {lamps(), lamps("other")}; }

    std::string begin() {
        return tokenOf(page.Post("/add/lamps", {{"email", "ann"}, {"password", "right"}}));
    }
    std::string finish(const std::string& token) {
        return TextOf(page.Post("/add/lamps", {{"token", token}, {"code", "42"}}));
    }

    kit::WebPage page;
};

TEST_F(AddTest, WhatFailedTriesAgainAtOnceWithTheNewSignIn) {
    using enum health::State;
    std::string restarted;
    page.Config.Integrations[0].Drivers = {"lamp"};
    page.Config.RestartDriver = [&](const std::string& name) -> Result<void> {
        restarted += name + ' ';
        return {};
    };
    // Only Hall fits both conditions: its kind is among the card's drivers and it isn't OK. Den
    // works already, and Fan is of another kind. The callback adds a space after each name, so a
    // second restart would show in the result.
    page.Status.Bridge = {
        .Drivers = {{.Name = "Hall", .Kind = "lamp", .State = NoResponse, .Restart = true},
                    {.Name = "Den", .Kind = "lamp", .State = OK, .Restart = true},
                    {.Name = "Fan", .Kind = "fan", .State = Failing, .Restart = true}}};
    finish(begin());
    EXPECT_EQ(restarted, "Hall ");
}

TEST_F(AddTest, RunsTheStepsOfACard) {
    std::string devices;
    std::string child;
    page.Config.SavedDevices = [&] { return devices; };
    // An empty `child` means the main bridge. The answer "other" would show up in the text if the
    // page asked with a different name.
    page.Config.ChildOf = [&](auto driver) { return driver == "lamps" ? child : "other"; };
    page.Config.Running.Bridge = true;
    // Both values come in the address, but only the email may be filled in.
    const auto linked = page.Get("/add/lamps?email=a%40b&password=leak");
    EXPECT_THAT(linked.Body, AllOf(HasSubstr(R"(value="a@b")"), HasSubstr(R"("hall" checked)"),
                                   Not(HasSubstr("leak"))));

    const auto refused =
        page.Post("/add/lamps", {{"email", "ann"}, {"password", "hunter2"}, {"room", "den"}});
    EXPECT_THAT(refused.Body,
                AllOf(HasSubstr("wrong &lt;password&gt;"), HasSubstr(R"(value="ann")"),
                      HasSubstr(R"("den" checked)"), Not(HasSubstr(R"("hall" checked)")),
                      Not(HasSubstr("hunter2"))));
    // A failed first step keeps no flow, so the person posts the whole form again.
    EXPECT_EQ(tokenOf(refused), "");

    // A token is good for one post. The wrong code uses up `first`, and the answer carries a new
    // token, with which the flow is finished further below.
    const auto first = begin();
    const auto again = page.Post("/add/lamps", {{"token", first}, {"code", "31337"}});
    EXPECT_THAT(TextOf(again), AllOf(HasSubstr("wrong code"), HasSubstr("Type the code.")));
    EXPECT_THAT(again.Body, Not(HasSubstr(R"("31337")")));
    EXPECT_THAT(finish(first), HasSubstr(forgotten));
    EXPECT_THAT(finish(begin()), HasSubstr("Home shows it on the Tarnwel Bridge. Haven’t added"));
    page.Status.Bridge = {.Paired = true, .Children = {{.Name = "Attic"}}};
    EXPECT_THAT(finish(begin()), HasSubstr("no restart is needed")) << "it was there before";
    child = "Attic";
    EXPECT_THAT(finish(begin()), HasSubstr("Home shows it on the child bridge Attic. Haven’t"));
    // From here SavedDevices answers something else than before, which is what makes the end page
    // speak of a restart. The token in `again` still works, although other flows have begun and
    // ended since.
    devices = "lamp";
    EXPECT_THAT(
        finish(tokenOf(again)),
        HasSubstr("Lamps is linked. Found on the account: Lamp of ann Home shows it after a "
                  "restart, on the child bridge Attic"));
    // The log counts steps from 1, so the step that Submit gets as 1 is logged as step 2.
    EXPECT_THAT(page.Logged(), AllOf(HasSubstr("ui: adding lamps, step 2: wrong code\n"),
                                     HasSubstr("ui: Lamps added from 192.168.1.50: 1 devices\n")));
    EXPECT_EQ(page.Post("/add/none").Status, 404);
}

TEST_F(AddTest, OffersNoRestartWhileAFlowIsKept) {
    page.Config.Restart = [] { return Result<void>(); };
    // Saved settings that differ from the running ones make the ordinary page offer a restart. The
    // page of a kept flow must not, since a restart would lose the flow.
    page.Folder.Write(SettingsFile, R"({"name":"Attic"})");
    const http::Form typed{{"email", "ann"}, {"password", "right"}};
    EXPECT_THAT(TextOf(page.Get("/add/lamps")), HasSubstr("Restart now"));
    EXPECT_THAT(TextOf(page.Post("/add/lamps", typed)),
                AllOf(HasSubstr("Type the code."), Not(HasSubstr("Restart now"))));
}

TEST_F(AddTest, ForgetsFlows) {
    // Pins both limits of what is kept. A flow lives for less than 10 minutes, so exactly 10 is
    // too late. At most 16 are held: with 15 newer ones the flow is the oldest of 16 and stays,
    // and one more pushes it out.
    const struct {
        const char* name;
        std::function<void(const std::string& token)> meanwhile;
        bool kept;
    } cases[] = {
        {"just in time", [&](auto) { page.Clock.Advance(10min - 1s); }, true},
        {"too late", [&](auto) { page.Clock.Advance(10min); }, false},
        {"15 newer ones",
         [&](auto) {
             for (int i = 0; i < 15; i++) begin();
         },
         true},
        {"16 newer ones",
         [&](auto) {
             for (int i = 0; i < 16; i++) begin();
         },
         false},
        {"signed out", [&](auto) { page.Post("/logout"); }, false},
        {"posted to another card",
         [&](const std::string& token) {
             // The wrong card refuses the token and uses it up as well, so the right card can't
             // finish the flow afterwards.
             EXPECT_THAT(TextOf(page.Post("/add/other", {{"token", token}, {"code", "42"}})),
                         HasSubstr(forgotten));
         },
         false},
    };
    // Flows left over from earlier cases are older than this token, so they are pushed out first
    // and don't disturb the counts of 15 and 16.
    for (const auto& c : cases) {
        const auto token = begin();
        c.meanwhile(token);
        EXPECT_THAT(finish(token), HasSubstr(c.kept ? "is linked" : forgotten)) << c.name;
    }
}

TEST_F(AddTest, OffersOnlySecureLinks) {
    // The address goes in as a form field and comes back as the Link of the next step, through
    // signIn.
    const auto step = [&](const char* link) {
        return page.Post("/add/lamps", {{"password", "right"}, {"link", link}}).Body;
    };
    EXPECT_THAT(
        step("https://lamps.example/?a=1&b"),
        AllOf(HasSubstr(R"(href="https://lamps.example/?a=1&amp;b")"), HasSubstr("Open Lamps")));
    EXPECT_THAT(step("http://lamps.example/"), Not(HasSubstr("lamps.example")));
}

TEST_F(AddTest, AStepHoldsNoLockAndEndsAfter90Seconds) {
    page.Config.Integrations[1].Submit = [&](const Context& context,
                                             auto&&...) -> Result<StepResult> {
        // Runs a whole flow on the first card while the second is inside its step. If a step held
        // the lock that requests need, this would never return.
        EXPECT_THAT(finish(begin()), HasSubstr("is linked"));
        // The limit is tested from both sides: at 89 seconds the context still runs, and one
        // second later it has ended. Its cause is what the page turns into "It doesn't answer."
        page.Clock.Advance(89s);
        EXPECT_FALSE(context.Ended());
        page.Clock.Advance(1s);
        return context.Ended() ? context.Cause() : Error("goes on");
    };
    EXPECT_THAT(TextOf(page.Post("/add/other")), HasSubstr("It doesn't answer."));
}

TEST_F(AddTest, RefusesVisitorsFromOutside) {
    // With no Submit to call, the refusal has to come before any step runs.
    page.Config.Integrations[0].Submit = nullptr;
    for (const char* method : {"GET", "POST"}) {
        // The header claims a home address, but the address of the connection decides, and it is
        // also the one logged.
        const auto answer =
            page.Send({.Method = method,
                       .Target = "/add/lamps",
                       .Headers = {page.Cookie(), {"X-Forwarded-For", "192.168.1.5"}},
                       .Peer = "203.0.113.9:4000"});
        EXPECT_THAT(answer.Body, AllOf(HasSubstr("For your safety"), Not(HasSubstr("password"))));
    }
    EXPECT_THAT(page.Logged(),
                HasSubstr("ui: adding lamps refused from 203.0.113.9, outside the home network"));
}

TEST(Add, TheButtonAsksForASignInOnlyWhereThereIsOne) {
    kit::WebPage page;
    page.Config.Integrations = {
        {.ID = "lan",
         .Fields = {{.Name = "host"},
                    {.Name = "password", .Type = Input::Password, .Optional = true}}},
        {.ID = "cloud", .Fields = {{.Name = "password", .Type = Input::Password}}}};
    EXPECT_THAT(TextOf(page.Get("/add/lan")), HasSubstr("Find it"));
    EXPECT_THAT(TextOf(page.Get("/add/cloud")), HasSubstr("Sign in and look for devices"));
}

TEST(Add, AtHome) {
    const auto address = [](const char* text) { return *net::Address::Parse(text); };
    const std::vector<net::Interface> own{
        {.Addresses = {{address("2001:db8:1::5"), 64}, {address("198.51.100.1"), 0}}}};
    for (const char* visitor : {"127.0.0.2", "::1", "172.31.0.1", "::ffff:10.0.0.1", "fd00::1",
                                "fe80::1", "169.254.1.1", "100.127.255.255", "2001:db8:1::77"}) {
        EXPECT_TRUE(AtHome(address(visitor), own)) << visitor;
    }
    for (const char* visitor :
         {"172.32.0.1", "100.128.0.0", "2001:db8:2::5", "198.51.100.2", "::ffff:8.8.8.8"}) {
        EXPECT_FALSE(AtHome(address(visitor), own)) << visitor;
    }
}

TEST(Add, TurnsTheBridgeOnForWhatNeedsIt) {
    // A linked account needs the bridge even if it brought no devices, while a setup needs it only
    // if it names something to pair. A setting fixed by the command line is left as it is.
    const struct {
        const char* name;
        cards::Flow kind;
        StepResult result;
        bool locked;
        bool turnedOn;
        const char* shown;
    } cases[] = {
        {"an account", cards::Flow::Link, {}, false, true, "it turns on with the restart"},
        {"set by the command line",
         cards::Flow::Link,
         {},
         true,
         false,
         "no devices the helper knows yet"},
        {"a setup alone", cards::Flow::Setup, {}, false, false, "Setup confirmation received."},
        {"a setup to pair",
         cards::Flow::Setup,
         {.Pair = {{"cam:1", "Gate"}}},
         false,
         true,
         "Setup code 123-45-678"},
    };
    for (const auto& c : cases) {
        kit::WebPage page;
        page.Config.Running.Bridge = false;
        if (c.locked) page.Config.Locked = {"bridge"};
        page.Config.BridgeCode = [] { return SetupCode{"123-45-678", ""}; };
        page.Config.Integrations = {
            {.ID = "x", .Kind = c.kind, .Submit = [&](auto&&...) { return c.result; }}};
        EXPECT_THAT(TextOf(page.Post("/add/x")), HasSubstr(c.shown)) << c.name;
        // Reads the file, not the running configuration, because the bridge is turned on for the
        // next start only.
        const auto saved = LoadSettings(files::Join(page.Config.Dir, SettingsFile));
        EXPECT_EQ(saved->Values.Bridge, c.turnedOn) << c.name;
    }
}

TEST(Add, AnUnchangedFieldTakesTheValueSavedMeanwhile) {
    std::string saved = "careful";
    std::string submitted;
    kit::WebPage page;
    page.Config.Integrations = {
        {.ID = "x",
         .Form = [&] { return std::vector<cards::AddField>{{.Name = "mode", .Value = saved}}; },
         .Submit =
             [&](const auto&, int, const cards::Submitted& form, auto&) {
                 submitted = form.Get("mode");
                 return StepResult();
             }}};
    EXPECT_THAT(page.Get("/add/x?mode=bold").Body,
                AllOf(HasSubstr(R"(value="bold")"), HasSubstr(R"("was:mode" value="careful")")));
    saved = "shy";  // on another page
    // The field equals its `was:` value, so the person hasn't touched it and the newer "shy" wins
    // over the "careful" that the form still showed. In the next post "bold" differs from
    // "careful", so it counts as a change and is kept.
    page.Post("/add/x", {{"was:mode", "careful"}, {"mode", "careful"}});
    EXPECT_EQ(submitted, "shy");
    page.Post("/add/x", {{"was:mode", "careful"}, {"mode", "bold"}});
    EXPECT_EQ(submitted, "bold");
}

TEST(Add, TakesTheAddressOfAFoundDeviceIntoTheFieldForIt) {
    kit::WebPage page;
    // Address names the field that takes `addr` from the link; here it is the second one, so
    // filling the first would fail the test.
    page.Config.Integrations = {
        {.ID = "x", .Address = "ip", .Fields = {{.Name = "name"}, {.Name = "ip"}}}};
    // `[^>]*` keeps the match within one tag, so the value has to belong to the field "ip".
    EXPECT_THAT(page.Get("/add/x?addr=10.0.0.7").Body,
                testing::ContainsRegex(R"(name="ip"[^>]* value="10.0.0.7")"));
}

TEST(Add, TellsOfCamerasThatArePairedByThemselves) {
    kit::WebPage page;
    std::string devices;
    page.Config.SavedDevices = [&] { return devices; };
    page.Config.BridgeCode = [] { return SetupCode{"123-45-678", ""}; };
    // Alarm is missing from Pair, so it is the one device left for the bridge. The next result has
    // Porch in both lists and leaves none.
    StepResult found{.Found = {"Alarm", "Porch", "Yard"},
                     .Pair = {{"cam:1", "Porch"}, {"cam:2", "Yard"}}};
    page.Config.Integrations = {{.ID = "x", .Submit = [&](auto&&...) { return found; }}};
    EXPECT_THAT(TextOf(page.Post("/add/x")),
                AllOf(HasSubstr("Home shows the other devices"), HasSubstr("offer Porch, Yard")));

    found = {.Found = {"Porch"}, .Pair = {{"cam:1", "Porch"}}};
    EXPECT_THAT(TextOf(page.Post("/add/x")),
                AllOf(Not(HasSubstr("Home shows")), HasSubstr("Setup code 123-45-678")));
    const auto pairedCamera = [](const char* key) {
        return BridgeStatus{.Cameras = {{.Key = key, .Name = "Porch", .Paired = true}}};
    };
    // This camera is called Porch too, but its key differs, so the new one still has to be paired.
    // Cameras are matched by key, not by name.
    page.Status.Bridge = pairedCamera("cam:3");  // of another account
    EXPECT_THAT(TextOf(page.Post("/add/x")), HasSubstr("Setup code"));
    page.Status.Bridge = pairedCamera("cam:1");
    EXPECT_THAT(TextOf(page.Post("/add/x")), Not(HasSubstr("Setup code")));

    page.Status.Bridge->Cameras[0].Paired = false;
    EXPECT_THAT(TextOf(page.Post("/add/x")),
                AllOf(HasSubstr("Setup code"), Not(HasSubstr("Restart"))));
    devices = "its recording";
    EXPECT_THAT(TextOf(page.Post("/add/x")), HasSubstr("Restart the helper"));
}

TEST(Add, ListsCardsBySection) {
    kit::WebPage page;
    // "remove" comes first and has both flags, yet it must end up in the last section only: the
    // sections decide the order before the configuration does.
    page.Config.Integrations = {
        {.ID = "remove", .Name = "R", .Card = "Take away", .Manage = true, .Removes = true},
        {.ID = "a", .Name = "A", .Status = [] { return "Has two."; }},
        {.ID = "hidden", .Name = "H", .Shown = [] { return false; }},
        {.ID = "b", .Name = "B", .Kind = cards::Flow::Setup},
        {.ID = "v", .Name = "V", .Manage = true, .Starts = {{"Make one", "kind", "a&b"}}},
    };
    const auto list = page.Get("/add");
    // Covers where a button's label comes from: a status text leads to "Update A", the kind Setup
    // to "Set up B", and Card is shown as it stands.
    EXPECT_THAT(TextOf(list),
                AllOf(HasSubstr("Make a virtual device V Make one Add a device"),
                      HasSubstr("A Has two. Update A B Set up B Remove devices R Take away")));
    EXPECT_THAT(list.Body, HasSubstr(R"(href="/add/v?kind=a%26b")"));
    EXPECT_EQ(page.Get("/add/hidden").Status, 200);
}

}  // namespace
}  // namespace tarnwel::ui::pages
