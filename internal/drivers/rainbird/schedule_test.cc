/*
 * Tests of the schedule code against a fake controller, with a fake clock, a folder in memory and
 * a log that can be read back. A garden holds one set of these, and a test compares the outcome's
 * text, the change commands that reached the controller and the pages it holds afterwards. Hooks
 * in Fake.Wire see each command before the controller does, so they can drop it, fake its reply or
 * move the clock. The longest test breaks a write at each of its exchanges and demands that a
 * schedule with starts is wholly old or wholly new.
 */
#include "internal/drivers/rainbird/schedule.h"

#include <gtest/gtest.h>

#include "internal/drivers/rainbird/fake_controller_test.h"
#include "platform/files/files.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/log.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;
using irrigation::Program;

// Days is a mask of bits, and the log prints it in hex. Start and Evening are minutes after
// midnight: 300 is 05:00 and 1140 is 19:00.
constexpr Program summer{.Days = 0x54, .Minutes = 40, .Start = 300, .Evening = 1140};
// A start takes two octets, and FFFF is an unused one, so this start page lets nothing water.
constexpr const char* noStarts = "FFFFFFFFFFFFFFFF";

struct garden {
    Result<void> Configure(const Program& program = summer, bool apply = true) {
        return Pages.Configure(Life, program, Folder / "new/backup.json", apply, Log.Print());
    }
    std::string SyncClock(const zone::Zone& zone = {}, bool apply = true) {
        return kit::Show(Pages.SyncClock(Life, Clock.Now().Wall, zone, apply, Log.Print()));
    }

    // Adds zones up to the twelfth; the last two have these run times.
    void Extend(const std::string& last) {
        // The mask is little-endian: FF 0F 00 00 is 0x00000FFF, zones 1 to 12. A run time page
        // covers two zones, so twelve zones need pages 80 to 85.
        Fake.Answer("03", "8300FF0F0000");
        for (int page = 0x82; page < 0x85; page++) Fake.SetPage(page, "000000000000000000000000");
        Fake.SetPage(0x85, last);
    }

    // Describes the program that the controller would follow.
    std::string Holds() const {
        // The order of the tests matters. With the starts off, the other pages may be part old and
        // part new without harm, so that state is told apart before the new pages are compared.
        const auto now = Fake.Schedule();
        if (now == fakeController().Schedule()) return "old";
        if (now.at(0x60) == noStarts) return "no start";
        // For the summer program, 012C is 300, 0474 is 1140 and each 0028 is 40 minutes, for zone
        // 1 and for zone 2.
        const bool isNew = now.at(0x10) == "540203016400" && now.at(0x60) == "012C0474FFFFFFFF" &&
                           now.at(0x80) == "002800000000002800000000";
        return isNew ? "new" : "A MIX";
    }

    // Members are built in this order: Life needs Clock, and Pages needs Fake.
    kit::FakeClock Clock;
    Scope Life{Context::Root(Clock)};
    kit::Log Log;
    kit::TemporaryFolder Folder{kit::TemporaryFolder::Place::Memory};
    fakeController Fake;
    Schedule Pages{Fake};
};

TEST(Schedule, IsWrittenWithTheStartsOffAndTheOriginalIsBackedUp) {
    garden g;
    // Without apply, the target is only logged: no change is sent, and not even the folder for the
    // backup is made.
    EXPECT_EQ(kit::Show(g.Configure(summer, false)), "ok");
    EXPECT_EQ(g.Log.Take(),
              "irrigation: program A target: days 54, start 05:00, evening start 19:00, zones 1 "
              "and 2 40 min each, budget 100%\n");
    EXPECT_EQ(g.Fake.TakeChanges(), "");
    EXPECT_FALSE(files::Exists(g.Folder / "new"));

    EXPECT_EQ(kit::Show(g.Configure()), "ok");
    // Each entry is 21, the page number and the page. The starts go off first and come back last,
    // so a write that breaks off in between leaves a controller that starts nothing.
    EXPECT_EQ(g.Fake.TakeChanges(),
              "210060FFFFFFFFFFFFFFFF 210010540203016400 210080002800000000002800000000 "
              "210060012C0474FFFFFFFF");
    EXPECT_EQ(kit::Show(g.Configure()), "ok");
    EXPECT_EQ(g.Log.Last(), "irrigation: the schedule already matches");
    EXPECT_EQ(g.Fake.TakeChanges(), "");

    // Start 0 is midnight and is written as 0000, while the default Evening of 0 means no evening
    // start and leaves FFFF.
    EXPECT_EQ(kit::Show(g.Configure({.Days = 0x40, .Minutes = 90, .Start = 0})), "ok");
    EXPECT_EQ(g.Fake.Schedule()[0x60], "0000FFFFFFFFFFFF");
    // The third call replaced the summer program, yet the backup still holds the pages from before
    // the first write. Each value is the whole reply, from its A0 on.
    EXPECT_EQ(g.Folder.Read("new/backup.json"),
              R"({"10":"a000107f0203005001","11":"a000117f0000006400","12":"a000127f0000006400",)"
              R"("60":"a0006000f0ffff0438ffff","61":"a00061ffffffffffffffff",)"
              R"("62":"a00062ffffffffffffffff","80":"a00080000a00000000000f00000000",)"
              R"("81":"a00081000000000000000000000000"})"
              "\n");
}

TEST(Schedule, IsLeftAloneUnlessAllIsAsExpected) {
    // A case breaks one condition, either in the program or at the controller, and `want` is a
    // part of the error. In the last case a file stands where the backup's folder should be:
    // without a backup, nothing may be written.
    const struct {
        Program program;
        std::function<void(garden&)> arrange;
        const char* want;
    } cases[] = {
        {{0x55, 40, 300, 0}, {}, "{Days:85 Minutes:40 Start:300 Evening:0} is out of bounds"},
        {{0x80, 40, 300, 0}, {}, "out of bounds"},
        {{0x54, 91, 300, 0}, {}, "out of bounds"},
        {{0x54, 40, 541, 0}, {}, "out of bounds"},
        {{0x54, 40, 300, 1261}, {}, "the evening start must be"},
        {summer, [](garden& g) { g.Fake.Answer("02", "82000A0209"); }, "model 0005, not 000A"},
        {summer, [](garden& g) { g.Fake.Answer("200011", "A0001200"); }, "11, got A0 00 12"},
        {summer, [](garden& g) { g.Fake.SetPage(0x80, "00"); }, "aren't the ESP-TM2 shape"},
        {summer, [](garden& g) { g.Fake.SetPage(0x61, "FF"); }, "start page 61 has 4 bytes"},
        {summer, [](garden& g) { g.Fake.SetPage(0x62, "FFFFFFFFFFFF00FF"); }, "B or C has a start"},
        {summer, [](garden& g) { g.Fake.SetPage(0x80, "000A00010000000F00000000"); }, "run times"},
        {summer, [](garden& g) { g.Fake.SetPage(0x81, "000A00000000000000000000"); }, "run times"},
        {summer, [](garden& g) { g.Extend("000000000000000A00000000"); }, "run times"},
        {summer, [](garden& g) { g.Fake.Water(2); }, "a zone is running"},
        {summer, [](garden& g) { g.Folder.Write("new", "no folder for the backup"); }, "/new"},
    };
    for (const auto& c : cases) {
        garden g;
        // An empty std::function throws when called, and the cases with a bad program have none.
        if (c.arrange) c.arrange(g);
        const auto outcome = kit::Show(g.Configure(c.program));
        EXPECT_NE(outcome.find(c.want), std::string::npos) << outcome;
        EXPECT_EQ(g.Fake.TakeChanges(), "") << c.want;
    }
}

// The exchanges of a write, counted from 0: read the model, the zones and eight pages, read the
// active zones, write four pages and read each back, then read the first ten again. An undo adds up
// to eight.
constexpr int firstWrite = 11, firstCheck = 19, exchanges = 29, never = exchanges + 8;

// With RequestLost the controller never sees the command. With ReplyLost and Stopped it carries
// the command out, but the caller sees a timeout, and Stopped also cancels the context.
// WriteIgnored acknowledges a page without storing it; at an exchange that isn't a page write it
// acts like ReplyLost.
enum class mishap : uint8_t { RequestLost, ReplyLost, WriteIgnored, Stopped };

// The mishap happens at exchange `at`. Exchange `cut` is the last to reach the controller, and its
// reply is lost.
void strike(mishap what, int at, int cut) {
    SCOPED_TRACE(Format("mishap {} at {}, cut at {}", static_cast<int>(what), at, cut));
    garden g;
    int next = 0;
    g.Fake.Wire = [&](ByteView command, const auto& carryOut) -> Result<Bytes> {
        const int number = next++;
        if (number > cut || (number == at && what == mishap::RequestLost)) return ErrTimeout;
        if (number == at && what == mishap::WriteIgnored && command[0] == 0x21)
            return Bytes{1, 0x21};
        const auto reply = carryOut();
        // Checked after every command that is carried out, because a start could fall due between
        // any two of them.
        EXPECT_NE(g.Holds(), "A MIX") << "after exchange " << number;
        // The context ends once the command has taken effect, so the undo has to work after that.
        if (number == at && what == mishap::Stopped) g.Life.Cancel();
        if (number == at || number == cut) return ErrTimeout;
        return reply;
    };
    const auto outcome = g.Configure();
    ASSERT_FALSE(outcome);
    // With the connection intact again, a failure before exchange 19 is undone. From 19 on, all
    // four pages have been written and read back, so the new ones stay.
    if (cut == never) {
        EXPECT_EQ(g.Holds(), at < firstCheck ? "old" : "new") << outcome.error();
    }
    // An undo that was cut off can leave the starts off. The error must then say so and name the
    // backup.
    if (g.Holds() == "no start") {
        EXPECT_TRUE(Is(outcome.error(), irrigation::ErrHalfWritten)) << outcome.error();
        EXPECT_TRUE(outcome.error().Text().ends_with("are in " + g.Folder / "new/backup.json"));
    }
    // The backup is made after the checks and before the first write: a failure at exchange 10
    // leaves none, one at 11 does.
    EXPECT_EQ(files::Exists(g.Folder / "new/backup.json"), at >= firstWrite);

    // Whatever state was left, a later call must finish the job. Its context is detached because
    // Stopped has cancelled Life.
    g.Fake.Wire = {};
    EXPECT_TRUE(g.Pages.Configure(g.Life.Detached(), summer, g.Folder / "new/backup.json", true,
                                  g.Log.Print()));
    EXPECT_EQ(g.Holds(), "new");
}

TEST(Schedule, NeverWatersWithAMixOfOldAndNew) {
    using enum mishap;
    // An undo has up to eight exchanges, so cuts from `at` to `at + 8` end it at each possible
    // place. That makes 4 mishaps × 29 exchanges × 10 cuts, or 1160 runs.
    for (const auto what : {RequestLost, ReplyLost, WriteIgnored, Stopped}) {
        for (int at = 0; at < exchanges; at++) {
            for (int cut = at; cut <= at + 8; cut++) strike(what, at, cut);
            strike(what, at, never);
        }
    }
}

TEST(Schedule, AnUndoEndsAfter45Seconds) {
    garden g;
    int writes = 0;
    g.Fake.Wire = [&](ByteView command, const auto& carryOut) -> Result<Bytes> {
        // The second write fails when the starts are already off, which forces an undo.
        if (command[0] == 0x21 && ++writes == 2) return ErrClosed;
        // From the undo's first write on, each exchange takes 15 s, reads included. Write, read
        // back and write use up the 45 s, so the count ends at 4.
        if (writes > 2) g.Clock.Advance(15s);
        return carryOut();
    };
    EXPECT_EQ(kit::Show(g.Configure()),
              "rainbird: the schedule write failed (closed) and putting it back failed (time limit "
              "exceeded); the old pages are in " +
                  g.Folder / "new/backup.json");
    EXPECT_EQ(writes, 4);
}

TEST(Schedule, SetsAClockThatIsTwoMinutesOff) {
    const auto pacific = *zone::Zone::Load("America/Los_Angeles");  // 12:41:48 on 17 October 2026
    const struct {
        const char *date, *before, *after, *want, *changes;
    } cases[] = {
        {"11A7EA", "0C2731", "", "ok", ""},
        {"11A7EA", "0C2730", "0C2932", "ok", "1311A7EA 110C2930"},
        {"10A7EA", "0C2930", "0C292F", "rainbird: the clock reads back different",
         "1311A7EA 110C2930"},
        {"00FFFF", "0C2930", "0C2930", "ok", "1311A7EA 110C2930"},
        {"11A7EA", "180000", "", "rainbird: clock reply 90 18 00 00", ""},
    };
    for (const auto& c : cases) {
        garden g;
        g.Fake.Answer("12", Format("92{}", c.date));
        g.Fake.Answer("10", Format("90{}", c.before));
        g.Fake.Wire = [&](ByteView command, const auto& carryOut) -> Result<Bytes> {
            // The time reads as `before` until it is set and as `after` from then on.
            if (command[0] == 0x11) g.Fake.Answer("10", Format("90{}", c.after));
            return carryOut();
        };
        EXPECT_EQ(g.SyncClock(pacific), c.want);
        EXPECT_EQ(g.Fake.TakeChanges(), c.changes) << c.before;
    }

    garden g;
    EXPECT_EQ(g.SyncClock(pacific, false), "ok");
    EXPECT_EQ(g.Log.Take(),
              "irrigation: the controller's clock is -7h0m0s off; setting it to "
              "2026-10-17T12:41:48-07:00\n");
    EXPECT_EQ(g.Fake.TakeChanges(), "");

    g.Clock.Advance(4h + 18min + 11s);  // 23:59:59
    // At 23:59:59 UTC, a reading of 00:00:01 isn't taken for a clock two seconds ahead: both date
    // and time are set.
    g.Fake.Answer("10", "90000001");
    EXPECT_EQ(g.SyncClock(), "ok");
    EXPECT_EQ(g.Fake.TakeChanges(), "1311A7EA 11173B3B");
}

TEST(Schedule, ReadsARainDelayBack) {
    garden g;
    // 15 days are refused before anything is sent, so the changes below hold only the two attempts
    // with 1 day. The first of these fails because the fake still answers 0.
    EXPECT_EQ(kit::Show(g.Pages.SetRainDelay(g.Life, 15)),
              "rainbird: a rain delay is 0 to 14 days");
    EXPECT_EQ(kit::Show(g.Pages.SetRainDelay(g.Life, 1)),
              "rainbird: rain delay reads back 0, not 1");
    g.Fake.Answer("36", "B60001");
    EXPECT_EQ(kit::Show(g.Pages.SetRainDelay(g.Life, 1)), "ok");
    EXPECT_EQ(g.Fake.TakeChanges(), "370001 370001");
}

}  // namespace
}  // namespace tarnwel::rainbird
