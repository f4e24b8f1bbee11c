/*
 * Tests how the app's reports are decoded, how State turns them into a history, how that history
 * is saved and restored, and how one-time codes run out. The decoding tests compare error texts
 * word for word, so rewording a message in the code breaks them. The HomeState tests put a home
 * with one accessory and one control, send changes to it and compare the resulting points as short
 * text. Times are offsets from one fixed start rather than the real clock, which lets a test skip
 * hours or go back.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "base/text.h"
#include "base/time_text.h"
#include "internal/home/codes.h"
#include "internal/home/state.h"
#include "tests/kit/octets.h"

namespace tarnwel::home {
namespace {

using std::chrono::hours;
using std::chrono::minutes;
using std::chrono::seconds;

// Two tests below spell this instant out as 1700000000000 and 1.7e12 milliseconds, so it can't be
// changed alone.
const WallTime start = FromUnix(1'700'000'000);

std::string showError(const auto& decoded) { return decoded ? "ok" : decoded.error().Text(); }

TEST(Decode, ChecksTheHome) {
    const std::string id64(64, 'i');
    const std::string text256(256, 't');
    const auto control = [](const std::string& members) {
        return R"("accessories":[{"id":"a","controls":[{"id":"c",)" + members + "}]}]";
    };
    // Sizes are tried at the limit and one byte beyond it: 64 and 65 for an id, 256 and 257 for a
    // text. The first case also shows that keys match in any case and that an unknown key such as
    // "later" is ignored. Accessories a and b may both have a control c; only the second c inside
    // b is a duplicate.
    const struct {
        std::string members;
        const char* want;
    } cases[] = {
        {R"("Rooms":[{"ID":")" + id64 + R"("}],"later":[1])", "ok"},
        {R"("temperatureUnit":"K")", R"(temperatureUnit is "C" or "F")"},
        {R"("rooms":[{"id":"r"},{"id":"r"}])", "two rooms have the id r"},
        {R"("rooms":[{"id":"i)" + id64 + R"("}])", "a room needs an id of 1 to 64 bytes"},
        {R"("accessories":[{"name":"x"}])", "a accessory needs an id of 1 to 64 bytes"},
        {R"("accessories":[{"id":"a","controls":[{"id":"c","kind":"k"}]},)"
         R"({"id":"b","controls":[{"id":"c","kind":"k"},{"id":"c","kind":"k"}]}])",
         "accessory b: two controls have the id c"},
        {control(R"("kind":"k","value":")" + text256 + "\""), "ok"},
        {control(R"("kind":"k","value":"t)" + text256 + "\""),
         "accessories: item 1: controls: item 1: value: a value is over 256 bytes"},
        {control(R"("kind":"k","value":[])"),
         "accessories: item 1: controls: item 1: value: "
         "a value must be a bool, a number, a string or null"},
        {control(R"("kind":"k","name":"t)" + text256 + "\""),
         "accessory a: control c needs a short kind"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(showError(Decode(R"({"version":1,)" + c.members + "}")), c.want);
    }
    // The unit is wrong too, but the version is checked first, so a newer format gets the advice
    // to update and not a complaint about its contents.
    EXPECT_EQ(showError(Decode(R"({"version":2,"temperatureUnit":"K"})")),
              "version 2 isn't one this helper reads (it reads 1); update the helper");
    const auto blank = Decode(R"({"version":1,"accessories":[{"id":"a","name":" \n "}]})");
    EXPECT_EQ(blank->Accessories[0].Label(), "No name");
}

TEST(Decode, Limits) {
    // The ids count up from 0 because equal ones would fail as duplicates, even in a list of
    // exactly the permitted size.
    const auto list = [](int count, const char* members) {
        std::string all;
        for (int i = 0; i < count; i++)
            all += Format(R"({}{{"id":"{}",{}}})", i > 0 ? "," : "", i, members);
        return "[" + all + "]";
    };
    const auto home = [](const std::string& members) {
        return showError(Decode(R"({"version":1,)" + members + "}"));
    };
    for (const int more : {0, 1}) {
        EXPECT_EQ(home("\"rooms\":" + list(500 + more, R"("name":"")")),
                  more ? "over 500 rooms" : "ok");
        EXPECT_EQ(home("\"accessories\":" + list(2000 + more, R"("name":"")")),
                  more ? "over 2000 accessories" : "ok");
        EXPECT_EQ(home(R"("accessories":[{"id":"a","controls":)" +
                       list(100 + more, R"("kind":"k")") + "}]"),
                  more ? "accessory a: over 100 controls" : "ok");
        // A change has no id, so the one that `list` adds is skipped as an unknown key.
        EXPECT_EQ(showError(DecodeChanges(R"({"version":1,"changes":)" +
                                          list(1000 + more, R"("accessory":"a","reachable":true)") +
                                          "}")),
                  more ? "over 1000 changes" : "ok");
    }
}

TEST(Decode, ChecksChanges) {
    // A null value counts as no value at all, while 0 and false count as given.
    const struct {
        const char* change;
        const char* want;
    } cases[] = {
        {R"("accessory":"a","control":"c","value":0)", "ok"},
        {R"("accessory":"a","reachable":false)", "ok"},
        {R"("control":"c","value":1)", "a change needs its accessory"},
        {R"("accessory":"a","control":"c","value":null)",
         "a change's control and value go together"},
        {R"("accessory":"a","value":1)", "a change's control and value go together"},
        {R"("accessory":"a")", "a change needs a control and value, or reachable"},
    };
    for (const auto& c : cases) {
        const auto text = std::string(R"({"version":1,"changes":[{)") + c.change + "}]}";
        EXPECT_EQ(showError(DecodeChanges(text)), c.want) << c.change;
    }
}

// A home with one accessory "a" and one control "c".
Snapshot homeWith(const std::string& value, const std::string& members = "") {
    // `value` goes in as raw JSON, so a text brings its own quotes, and `members` must end in a
    // comma because the controls follow it.
    auto home = Decode(R"({"version":1,"accessories":[{"id":"a",)" + members +
                       R"("controls":[{"id":"c","kind":"k","value":)" + value + "}]}]}");
    return home ? *std::move(home) : Snapshot{};
}

Moment momentAt(Duration after) { return {start + after, MonoTime(after)}; }

struct HomeState : testing::Test {
    home::State State;

    // Sends one change, `after` the start. Returns the number of changes that were made.
    std::string Send(const std::string& change, Duration after, const char* sender = "phone") {
        const auto changes = DecodeChanges(R"({"version":1,"changes":[{)" + change + "}]}");
        return changes ? kit::Show(State.Apply(*changes, sender, momentAt(after)))
                       : changes.error().Text();
    }

    // The control's points and its last change, in seconds after the start: "1@0 0@60, 60".
    std::string Show(Duration now) {
        const auto after = [](WallTime time) { return UnixSeconds(time) - UnixSeconds(start); };
        // View returns a copy, so for a control without a track the brackets add an empty one to
        // that copy alone, and the text is just "unchanged".
        const auto track = State.View(start + now).Tracks["a"]["c"];
        std::string text;
        for (const auto& point : track.History.Points()) {
            text += Format("{}@{} ", point.V, after(point.At));
        }
        return text + (track.Changed ? Format("{}", after(*track.Changed)) : "unchanged");
    }
};

TEST_F(HomeState, FollowsAControl) {
    State.Put(homeWith("true"), "phone", "Ann's phone", momentAt({}));
    EXPECT_EQ(Show({}), "1@0 unchanged");
    // The same value again is counted as made, but adds no point and no time of change.
    EXPECT_EQ(Send(R"("accessory":"a","control":"c","value":true)", seconds(10)), "1");
    EXPECT_EQ(Show(seconds(10)), "1@0 unchanged");
    State.Put(homeWith("false"), "phone", "Ann's phone", momentAt(seconds(60)));
    EXPECT_EQ(Show(seconds(60)), "1@0 0@60 60");
    // A text has no number, so only the time of the last change moves on.
    EXPECT_EQ(Send(R"("accessory":"a","control":"c","value":"off")", seconds(70)), "1");
    EXPECT_EQ(Show(seconds(70)), "1@0 0@60 70");
    EXPECT_EQ(Send(R"("accessory":"b","control":"c","value":1)", seconds(80)), "0");
    // There is no control d, but the same change also tells that a is reachable, and that part
    // counts.
    EXPECT_EQ(Send(R"("accessory":"a","control":"d","value":1,"reachable":true)", seconds(80)),
              "1");
    // Another sender takes over: the old history goes, and the phone's changes are refused until
    // it puts a home again.
    State.Put(homeWith("5"), "tablet", "Tablet", momentAt(seconds(90)));
    EXPECT_EQ(Show(seconds(90)), "5@90 unchanged");
    EXPECT_EQ(Send(R"("accessory":"a","reachable":true)", seconds(90)),
              "send the whole home first (PUT /v1/home)");
}

TEST_F(HomeState, TrustsTheAppsClockForAnHour) {
    const auto at = [](Duration after) {
        return R"("accessory":"a","control":"c","at":")" + TimeText(start + after) +
               R"(","value":)";
    };
    State.Put(homeWith("0"), "phone", "", momentAt({}));
    Send(at(minutes(50)) + "1", minutes(100));   // late
    Send(at(minutes(40)) + "2", minutes(100));   // too late, so it counts from now
    Send(at(minutes(101)) + "3", minutes(100));  // in the future
    Send(at(minutes(45)) + "4", minutes(100));   // older than the latest change
    // At minute 100, times after minute 40 are believed: minutes 50 and 45 stay 3000 and 2700
    // seconds, while minutes 40 and 101 become 6000. Points are ordered by time, but the time of
    // the last change follows the order of arrival, so it ends at 2700.
    EXPECT_EQ(Show(minutes(100)), "0@0 4@2700 1@3000 2@6000 3@6000 2700");
    // Further back than a duration can express.
    Send(R"("accessory":"a","control":"c","at":"1700-01-01T00:00:00Z","value":5)", minutes(101));
    EXPECT_TRUE(Show(minutes(101)).ends_with("5@6060 6060"));
}

TEST_F(HomeState, NotesWhenAnAccessoryComesAndGoes) {
    const auto since = [&] {
        const auto view = State.View(start);
        return view.ReachChanged.empty() ? -1 : (view.ReachChanged.at("a") - start) / seconds(1);
    };
    State.Put(homeWith("0"), "phone", "", momentAt({}));
    EXPECT_EQ(since(), -1);
    State.Put(homeWith("0", R"("reachable":true,)"), "phone", "", momentAt(seconds(1)));
    EXPECT_EQ(since(), 1) << "not told is not the same as true";
    // Both halves count, which makes 2, but a was reachable already, so its time stays at 1.
    EXPECT_EQ(Send(R"("accessory":"a","reachable":true,"control":"c","value":1)", seconds(2)), "2");
    State.Put(homeWith("0", R"("reachable":true,)"), "phone", "", momentAt(seconds(3)));
    EXPECT_EQ(since(), 1);

    State.Put({}, "phone", "", momentAt(seconds(4)));
    EXPECT_EQ(since(), -1) << "nothing is kept of what has left the home";
    EXPECT_EQ(Show(seconds(4)), "unchanged");
}

TEST_F(HomeState, KeepsTheWindowAndThePointBefore) {
    State.Put(homeWith("0"), "phone", "", momentAt({}));
    Send(R"("accessory":"a","control":"c","value":1)", hours(1));
    Send(R"("accessory":"a","control":"c","value":2)", hours(2));
    // The window is 24 hours unless set, so at hour 25 it begins at 3600. The point on that edge
    // doesn't replace the one before it yet; a second later it lies outside and does, so 0@0 goes.
    // At hour 100 the last point is still there to tell the value.
    EXPECT_EQ(Show(hours(25)), "0@0 1@3600 2@7200 7200");
    EXPECT_EQ(Show(hours(25) + seconds(1)), "1@3600 2@7200 7200");
    EXPECT_EQ(Show(hours(100)), "2@7200 7200");
}

TEST_F(HomeState, KeepsTheNewestPoints) {
    // Windows up to a day allow 2000 points, and 25 and 48 hours both allow 4000, so a day begun
    // counts in full.
    const struct {
        Duration window;
        size_t max;
    } cases[] = {{{}, 2000}, {hours(1), 2000}, {hours(25), 4000}, {hours(48), 4000}};
    for (const auto& c : cases) EXPECT_EQ(maxPoints(c.window), c.max);
    Series series;
    // This adds 2001 points at one instant, one over the limit, so the oldest, with value 0, is
    // dropped.
    for (int i = 0; i <= 2000; i++) series = series.With({start, double(i)}, start, hours(24));
    EXPECT_EQ(series.Points().size(), 2000u);
    EXPECT_EQ(series.Points().front().V, 1);
}

TEST_F(HomeState, ViewsShareTheHomeAndOutlastItsChanges) {
    State.Put(homeWith("1"), "phone", "", momentAt({}));
    const auto number = [](const View& view) {
        const auto& accessory = view.Snap->Accessories[0];
        const auto points = view.TrackOf(accessory, accessory.Controls[0]).History.Points();
        return Format("{}, {}", *accessory.Controls[0].Value.Number(), points.back().V);
    };
    const auto before = State.View(start);
    // Compares pointers: with no change in between, both views share one copy of the home.
    EXPECT_EQ(State.View(start).Snap, before.Snap);
    Send(R"("accessory":"a","control":"c","value":2)", seconds(1));
    EXPECT_EQ(number(State.View(start)), "2, 2");
    State.Put(homeWith("3"), "phone", "", momentAt(seconds(2)));
    EXPECT_EQ(number(State.View(start)), "3, 3");
    State.Forget("");
    EXPECT_EQ(number(before), "1, 1");
}

TEST_F(HomeState, HistorySurvivesARestart) {
    State.Put(homeWith("1.5"), "phone", "", momentAt({}));
    Send(R"("accessory":"a","control":"c","value":2,"reachable":false)", seconds(5));
    const auto text = json::Encode(*State.Save(start + seconds(5)));
    EXPECT_EQ(text,
              R"({"sender":"phone","points":{"a":{"c":[[1700000000000,1.5],[1700000005000,2]]}},)"
              R"("changed":{"a":{"c":"2023-11-14T22:13:25Z"}},)"
              R"("reach":{"a":"2023-11-14T22:13:25Z"}})");
    const auto saved = json::Decode<Saved>(text);
    ASSERT_TRUE(saved) << saved.error();

    home::State later;
    // At second 1, what was saved for second 5 lies in the future, so that point and the time of
    // change are dropped and only the point at 0 stays.
    later.Restore(*saved, start + seconds(1));  // the clock went back
    const auto track = later.View(start + seconds(1)).Tracks["a"]["c"];
    EXPECT_FALSE(track.Changed);
    EXPECT_EQ(track.History.Points().size(), 1u);

    State.Forget("tablet");
    EXPECT_TRUE(State.View(start).Snap);
    State.Forget("");
    EXPECT_FALSE(State.Save(start));
    // Restoring brings back the history but not the home, so changes are refused until the phone
    // puts one.
    State.Restore(*saved, start + seconds(10));
    EXPECT_FALSE(State.View(start).Snap);
    EXPECT_EQ(Send(R"("accessory":"a","reachable":true)", seconds(20)),
              "send the whole home first (PUT /v1/home)");
    // With no earlier home to compare, 3 is held against the last restored point, 2, and the
    // difference counts as a change at 30.
    State.Put(homeWith("3"), "phone", "",
              momentAt(seconds(30)));  // changed while nobody was looking
    EXPECT_EQ(Show(seconds(30)), "1.5@0 2@5 3@30 30");
}

TEST_F(HomeState, RestoresOnlyValidData) {
    Saved saved;
    saved.Sender = "phone";
    const double at = 1.7e12;
    // The first two points are valid but out of order, and the later one lies exactly at the time
    // of restoring, which is still accepted. The others have a negative time, a time far in the
    // future and an infinite value.
    saved.Points["a"]["c"] = {{at + 2000, 2}, {at, 1}, {-1, 0}, {1e300, 0}, {at, INFINITY}};
    // Neither an empty id nor one of 65 bytes is taken, so a's track is the only one left.
    saved.Points[""]["c"] = {{at, 1}};
    saved.Changed["a"][std::string(65, 'c')] = start;
    State.Restore(saved, start + seconds(2));
    EXPECT_EQ(Show(seconds(2)), "1@0 2@2 unchanged");
    EXPECT_EQ(State.View(start).Tracks.size(), 1u);
}

TEST_F(HomeState, ReturnsTheLatestNumber) {
    // An accessory that can't be reached hides its controls' numbers but still answers 0 for
    // "reachable"; one that hasn't told counts as reachable.
    const struct {
        const char* value;
        const char* members;
        const char* control;
        const char* want;
    } cases[] = {
        {"21.5", "", "c", "21.5"},
        {"true", "", "c", "1"},
        {"\"on\"", "", "c", "unknown"},
        {"1", "", "d", "unknown"},
        {"1", R"("reachable":false,)", "c", "unknown"},
        {"1", R"("reachable":false,)", "reachable", "0"},
        {"1", "", "reachable", "1"},
    };
    EXPECT_FALSE(State.Latest("a", "reachable"));
    for (const auto& c : cases) {
        State.Put(homeWith(c.value, c.members), "phone", "", momentAt({}));
        const auto latest = State.Latest("a", c.control);
        EXPECT_EQ(latest ? ShortestNumber(latest->Number) : "unknown", c.want) << c.value;
    }
}

TEST(Codes, WorkOnceWithinTwoMinutes) {
    Codes codes;
    const MonoTime now(hours(1));
    EXPECT_FALSE(codes.Take("", now));
    codes.Offer("first", now);
    // The second offer replaces the first, and trying a wrong code doesn't use it up.
    codes.Offer("second", now);
    EXPECT_FALSE(codes.Take("first", now));
    // Exactly two minutes is still in time and one second more is not.
    EXPECT_TRUE(codes.Take("second", now + minutes(2)));
    EXPECT_FALSE(codes.Take("second", now));
    codes.Offer("third", now);
    EXPECT_FALSE(codes.Take("third", now + minutes(2) + seconds(1)));
    // After an empty offer there is nothing to take, and empty text isn't accepted as a code.
    codes.Offer("", now);
    EXPECT_FALSE(codes.Take("third", now));
    EXPECT_FALSE(codes.Take("", now));
}

}  // namespace
}  // namespace tarnwel::home
