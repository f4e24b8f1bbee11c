/*
 * Tests irrigation from the policy file to the calls made on a controller, with fakes for the
 * clock, the web and the controller. The Decide tests pass a forecast from dryWeek to the decision
 * and compare the one-line text from show. The Policy test writes irrigation.json to a temporary
 * folder and runs the same content through Load and through the form's check. The Runner tests
 * move a fake clock forward and compare the log. The forecast cases rely on index 2 of the hourly
 * lists being the current hour.
 */
#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "base/time_text.h"
#include "base/wait.h"
#include "internal/drivers/rainbird/irrigation/runner.h"
#include "tests/kit/clock.h"
#include "tests/kit/folder.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::irrigation {
namespace {

using namespace std::chrono_literals;

// With dryWeek's 8 mm of ET0 a day, this gives 90 * 8 / 6 = 120 minutes a week. That lies between
// the limits of 30 and 150, so a case must change a limit to make it count.
const Policy usual{.Latitude = 36.175,
                   .Longitude = -115.1372,
                   .RainMM = 5,
                   .RainProbability = 50,
                   .BaselineWeeklyMinutes = 90,
                   .ReferenceDailyET0 = 6,
                   .MinWeeklyMinutes = 30,
                   .MaxWeeklyMinutes = 150,
                   .StartMinute = 300};

WallTime at(std::string_view text) { return ParseTime(text).value(); }

// Eight dry days with 8 mm of ET0 each, starting two hours before `now`.
Weather dryWeek(WallTime now) {
    Weather weather{.Units = {"unixtime", "mm", "%", "mm"}};
    for (int hour = 0; hour < 192; hour++) {
        // The division rounds down to a full hour. For 12:35, index 0 is 10:00 and index 2 is
        // 12:00, the current hour.
        weather.Hourly.Time.push_back((UnixSeconds(now) / 3600 + hour - 2) * 3600);
        weather.Hourly.Rain.emplace_back(0);
        weather.Hourly.Probability.emplace_back(0);
        // The pattern repeats every 24 entries, so 24 in a row add up to 8 mm wherever they start.
        weather.Hourly.ET0.emplace_back(hour % 24 < 8 ? 1 : 0);
    }
    return weather;
}

// Puts a decision or its error into one line, so a table can hold both. The days are a bit mask in
// hexadecimal: 54 has three bits set, so three watering days.
std::string show(const Result<Decision>& decided) {
    if (!decided) return decided.error().Text();
    return Format("{:02X} {} min, rain {}{}", decided->Program.Days, decided->Program.Minutes,
                  decided->RainMM, decided->Delay ? ", delay" : "");
}

// The 120 weekly minutes are split over the days in the mask: 40 each on three days, 60 on two. A
// single day gets 90, not 120. A weekly maximum of 45 on two days gives 22.5, rounded to 23; a
// minimum of 150 on three gives 50. Even 0.4 minutes a week still gives 1 minute. The extra
// shoulder day adds a day in October but not in November.
TEST(Decide, FollowsTheMonthAndThePolicy) {
    const struct {
        const char* now;
        std::function<void(Policy&)> change;
        const char* want;
    } cases[] = {
        {"2026-07-15T12:35:00Z", {}, "54 40 min, rain 0"},
        {"2026-04-15T12:35:00Z", {}, "44 60 min, rain 0"},
        {"2026-01-15T12:35:00Z", {}, "40 90 min, rain 0"},
        {"2026-05-01T06:35:00Z", {}, "44 60 min, rain 0"},  // still April in the policy's time zone
        {"2026-10-15T12:35:00Z", [](Policy& p) { p.ExtraShoulderDay = true; }, "54 60 min, rain 0"},
        {"2026-11-15T12:35:00Z", [](Policy& p) { p.ExtraShoulderDay = true; }, "40 90 min, rain 0"},
        {"2026-09-15T12:35:00Z", [](Policy& p) { p.MaxWeeklyMinutes = 45; }, "44 23 min, rain 0"},
        {"2026-08-15T12:35:00Z", [](Policy& p) { p.MinWeeklyMinutes = 150; }, "54 50 min, rain 0"},
        {"2026-02-15T12:35:00Z", [](Policy& p) { p.MinWeeklyMinutes = p.MaxWeeklyMinutes = 0.4; },
         "40 1 min, rain 0"},
    };
    for (const auto& c : cases) {
        auto policy = usual;
        // An empty std::function throws when called, so cases without a change skip it.
        if (c.change) c.change(policy);
        EXPECT_EQ(show(Decide(dryWeek(at(c.now)), policy, at(c.now),
                              *zone::Zone::Load("America/Los_Angeles"))),
                  c.want)
            << c.now;
    }
}

// The week is the 168 hours from the current one, indexes 2 to 169. Missing ET0 at 1 or 170 is
// therefore harmless, while at 169 it is an error.
TEST(Decide, TakesOnlyAWholePlausibleWeek) {
    using Lists = Weather::Lists;
    // `hour` counts from the current hour, hence the offset of 2.
    const auto rain = [](Lists& lists, size_t hour, double mm, double percent) {
        lists.Rain[hour + 2] = mm;
        lists.Probability[hour + 2] = percent;
    };
    // Moves the whole forecast. Three hours later, it starts an hour after the current one, which
    // is a gap. 23 hours earlier, the current hour is at index 25, and 192 - 25 = 167 hours are
    // one too few.
    const auto shift = [](Lists& lists, int hours) {
        for (auto& time : lists.Time) time += hours * 3600;
    };
    // Rain counts if its probability is at least 50% and it falls within 24 hours: of 2 mm at 60%,
    // 3 mm at 40% and 10 mm in hour 24, only the 2 mm remain. Exactly 5 mm at exactly 50% is
    // enough for a delay.
    const std::pair<std::function<void(Lists&)>, const char*> cases[] = {
        {[&](Lists& l) { rain(l, 0, 2, 60), rain(l, 1, 3, 40), rain(l, 24, 10, 99); }, "rain 2"},
        {[&](Lists& l) { rain(l, 23, 5, 50); }, "rain 5, delay"},
        {[](Lists& l) { l.ET0[1] = l.ET0[170] = std::nullopt; }, "40 min, rain 0"},
        {[](Lists& l) { l.ET0[169].reset(); }, "is missing or invalid"},
        {[](Lists& l) { l.Rain[9] = -1; }, "is missing or invalid"},
        {[](Lists& l) { l.ET0[9] = 5.1; }, "is implausible"},
        {[](Lists& l) { l.Rain.pop_back(); }, "aren't what was asked for"},
        {[](Lists& l) { l.Time[191] = INT64_MIN; }, "isn't hourly"},
        {[&](Lists& l) { shift(l, 3); }, "has a gap"},
        {[&](Lists& l) { shift(l, -23); }, "got 167 hours"},
    };
    const auto now = at("2026-07-15T12:35:00Z");
    for (const auto& [change, want] : cases) {
        auto weather = dryWeek(now);
        change(weather.Hourly);
        // This zone is 5:30 ahead of UTC, so its local hours don't start with the forecast's
        // hours. The results must not depend on that.
        const auto got = show(Decide(weather, usual, now, *zone::Zone::Load("Asia/Kolkata")));
        EXPECT_TRUE(got.ends_with(want)) << got;
    }
}

TEST(Policy, IsCheckedAndBoundToAController) {
    const struct {
        const char* members;
        std::vector<std::string> serials;
        const char* want;
    } cases[] = {
        {R"("latitude":35)", {"A"}, "/irrigation-A-original.json Europe/Berlin"},
        {R"("latitude":37,"serial":"B","timezone":"UTC")", {"A", "B"}, "B-original.json UTC"},
        {R"("latitude":36,"serial":"B")", {"A"}, "json: no Rain Bird B in accounts.json"},
        {R"("latitude":36)", {"A", "B"}, "json: 2 Rain Birds; name one with \"serial\""},
        {R"("latitude":34.999)", {"A"}, "Las Vegas valley"},
        {R"("latitude":36,"start_minute":541)", {"A"}, "out of bounds"},
        {R"("latitude":36,"evening_start_minute":1139)", {"A"}, "must be 1140 to 1260"},
        {R"("latitude":36,"dryrun":true)", {"A"}, "dryrun"},
        {R"("latitude":36,"timezone":"Mars")", {"A"}, "unknown time zone"},
    };
    const kit::TemporaryFolder folder;
    // A folder without the file is no error: Load succeeds with an empty optional.
    EXPECT_FALSE(Load(folder.Path(), "", {})->has_value());
    for (const auto& c : cases) {
        // Format turns doubled braces into single ones. The probability of 100 and the maximum of
        // 180 are the highest allowed values, so the good cases test those edges too.
        const auto content = Format(R"({{{},"longitude":-115,"rain_mm":5,"rain_probability":100,)"
                                    R"("baseline_weekly_minutes":90,"reference_daily_et0_mm":6,)"
                                    R"("min_weekly_minutes":30,"max_weekly_minutes":180}})",
                                    c.members);
        folder.Write("irrigation.json", content);
        const auto plan = Load(folder.Path(), "Europe/Berlin", c.serials);
        const auto got = plan ? (*plan)->Backup + ' ' + (*plan)->Zone.Name() : plan.error().Text();
        EXPECT_NE(got.find(c.want), got.npos) << got;

        // The form's check doesn't know the serials, so it accepts a policy that Load refuses only
        // for its choice of controller. Those two errors are recognised by the words "Rain Bird".
        const bool soundByItself = plan || got.find("Rain Bird") != got.npos;
        const auto edited = kit::Show(File().Check(content));
        EXPECT_TRUE(edited.starts_with(soundByItself ? "ok" : "irrigation.json: ")) << edited;
    }
}

// Logs every call.
struct fakeTarget final : Target, Schedule {
    // While busy, `work` isn't called at all, so nothing in it can reach the schedule.
    Result<void> Maintain(const Context&, const Work& work) override {
        return Busy ? ErrZoneBusy : work(*this);
    }
    Result<void> Configure(const Context& context, const Program& program, const std::string&,
                           bool apply, const Logf& logf) override {
        logf("program {} {}", program.Minutes, apply);
        // Nothing ever sets this new Signal, so the wait ends only with the context, and the call
        // then fails as if stopped halfway.
        if (!Stalls || Signal().Wait(context)) return {};
        return Error("half written", ErrHalfWritten);
    }
    Result<int> RainDelay(const Context&) override { return Delay; }
    Result<void> SetRainDelay(const Context&, int days) override {
        Delay = days;
        return {};
    }
    Result<void> SyncClock(const Context&, WallTime, const zone::Zone&, bool apply,
                           const Logf& logf) override {
        logf("clock {}", apply);
        return {};
    }

    bool Busy = false, Stalls = false;
    int Delay = 0;
};

// A weather service that forecasts rain for the current hour and sends `date` as its time.
std::unique_ptr<kit::FakeClient> rainyService(WallTime now, const char* date) {
    // Reads each optional without a check and prints no decimals, so the lists must be complete
    // and hold whole numbers.
    const auto list = [](const auto& values) {
        return JoinTexts(values, ",", [](std::optional<double> v) { return Format("{:.0f}", *v); });
    };
    auto hourly = dryWeek(now).Hourly;
    // 60 mm at 60% in the current hour is above both thresholds of `usual`, so a rain delay is
    // due.
    hourly.Rain[2] = hourly.Probability[2] = 60;
    auto answer = kit::Reply(
        Format(R"({{"hourly_units":{{"time":"unixtime","precipitation":"mm",)"
               R"("precipitation_probability":"%","et0_fao_evapotranspiration":"mm"}},)"
               R"("hourly":{{"time":[{}],"precipitation":[{}],"precipitation_probability":[{}],)"
               R"("et0_fao_evapotranspiration":[{}]}}}})",
               list(hourly.Time), list(hourly.Rain), list(hourly.Probability), list(hourly.ET0)));
    answer.Headers.Set("Date", date);
    auto web = std::make_unique<kit::FakeClient>();
    // The address must match the request in full. The longitude -115.1372 is expected with three
    // decimals, as -115.137.
    web->Answer(
        "https://api.open-meteo.com/v1/forecast?forecast_days=8&hourly=precipitation%2C"
        "precipitation_probability%2Cet0_fao_evapotranspiration&latitude=36.175&longitude=-115.137"
        "&timeformat=unixtime&timezone=UTC",
        answer);
    return web;
}

// A dry run passes false for `apply` and leaves the delay at 0. A delay already set, here 3 days,
// is kept rather than cut to one. A service date three hours off the usual one stops only the
// clock from being set; the program is still written.
TEST(Runner, ChecksAMinuteAfterItsStart) {
    const struct {
        bool dryRun, busy, stalls;
        int delay, delayAfter;
        const char* want;  // the end of the log
        const char* date = "Sat, 17 Oct 2026 19:43:00 GMT";
    } cases[] = {
        {false, false, false, 0, 1,
         "irrigation: forecast ET0 8.00 mm/day, next-24h rain at >=50% 60.00 mm; rain delay true\n"
         "clock true\nprogram 60 true\nirrigation: one-day rain delay set and read back\n"},
        {true, false, false, 0, 0,
         "clock false\nprogram 60 false\nirrigation: would set a one-day rain delay\n"},
        {false, false, false, 3, 3, "irrigation: rain delay of 3 days left as it is\n"},
        {false, true, false, 0, 0,
         "true\nirrigation: water is running; the schedule waits for the next check\n"},
        {false, false, true, 0, 0, "program 60 true\nhalf written\n"},  // logged at a stop too
        {false, false, false, 3, 3,
         "irrigation: the clock here may be wrong; the controller's stays as it is\n"
         "program 60 true\nirrigation: rain delay of 3 days left as it is\n",
         "Sat, 17 Oct 2026 22:43:00 GMT"},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        kit::Log log;
        fakeTarget target;
        target.Busy = c.busy;
        target.Stalls = c.stalls;
        target.Delay = c.delay;
        Plan plan{.Policy = usual, .Serial = "A"};
        plan.Policy.DryRun = c.dryRun;
        {
            // The runner uses the target and the log, so they are declared before it. Leaving this
            // block stops it, which ends a stalled Configure and completes the log before the
            // checks below.
            const Runner runner(Context::Root(clock), plan, target,
                                rainyService(clock.Now().Wall, c.date), log.Print());
            // Time may only advance once the timer is set; otherwise the timer would count from
            // the later time and not fire.
            clock.AwaitTimer(60s);
            clock.Advance(60s);
            ASSERT_TRUE(log.Await("forecast ET0")) << log.Text();
        }
        EXPECT_TRUE(log.Text().ends_with(c.want)) << log.Text();
        EXPECT_EQ(target.Delay, c.delayAfter);
    }
}

TEST(Runner, TriesAgainAtMinute35) {
    // Next is strictly later than its argument: at 10:35:00 exactly, it gives 11:35:00.
    EXPECT_EQ(Next(at("2026-07-15T10:34:59Z")), at("2026-07-15T10:35:00Z"));
    EXPECT_EQ(Next(at("2026-07-15T10:35:00Z")), at("2026-07-15T11:35:00Z"));

    kit::FakeClock clock;
    kit::Log log;
    fakeTarget target;
    // This client has no answers, so each request ends in HTTP 404.
    const Runner runner(Context::Root(clock), {.Policy = usual}, target,
                        std::make_unique<kit::FakeClient>(), log.Print());
    size_t checks = 0;
    // The first check comes after a minute, the second when the clock reaches minute 35, and the
    // third an hour later. A failed check thus doesn't stop the following ones.
    for (const Duration pause : {Duration(60s), Duration(52min + 12s), Duration(1h)}) {
        clock.AwaitTimer(pause);
        clock.Advance(pause);
        // The same line is logged each time, so the growing count makes each round wait for its
        // own.
        ASSERT_TRUE(
            log.Await("weather: HTTP 404; the controller keeps its last schedule", ++checks));
    }
}

}  // namespace
}  // namespace tarnwel::irrigation
