/*
 * Tests the weather through its endpoints, with a fake clock and scripted HTTP answers. Most tests
 * call run, which stays on the test's own thread and returns after the last answer; the clock
 * stands still meanwhile. The test of the pauses needs a second thread instead, because there the
 * clock must move while the loop sleeps.
 */
#include <gtest/gtest.h>

#include "base/thread.h"
#include "base/wait.h"
#include "internal/helper/fake_forecast_test.h"
#include "internal/helper/trial_test.h"
#include "tests/kit/http.h"
#include "tests/kit/log.h"

namespace tarnwel::helper {
namespace {

using matter::Int;
using matter::Uint;

constexpr uint16_t outside = 900;
constexpr uint16_t dry = 901;
constexpr uint16_t frostless = 902;
enum Attribute : uint32_t { Latitude = 21, Longitude, RainHours, Frost, Updated };

class WeatherTest : public testing::Test {
protected:
    // Runs the weather's thread until it has used all answers.
    void run(std::vector<std::function<Result<http::Response>()>> answers) {
        Scope life(Context::Root(home.Clock));
        auto next = answers.begin();
        service.Handle("", [&](const Context&, const http::ClientRequest&) {
            const auto answer = *next++;
            // Cancels before the last answer is given. fetch still uses that answer, but Run then
            // returns without logging an error from it.
            if (next == answers.end()) life.Cancel();
            return answer();
        });
        home.Own->RunWeather(life, service);
    }

    std::string shown() {
        return home.Read(outside, 0, temperatureCluster) + (home.IsClosed(dry) ? "" : " rain") +
               (home.IsClosed(frostless) ? "" : " frost");
    }

    // It is 19:41.
    Result<http::Response> wet() {
        forecastAnswer answer(home.Clock.Now().Wall, 48);
        answer.Rain[3] = "2.5";
        answer.Percent[3] = "80";
        answer.Celsius[9] = "-0.5";
        return http::Response{.Body = answer.Text()};
    }

    // `Set` is needed: without it fetch makes no request, and run would never end.
    Trial home{{.Weather = 1}, {.Weather = Weather{.Latitude = 481351, .Set = true}}};
    kit::FakeClient service;
};

TEST_F(WeatherTest, ShowsAForecastForTwoHours) {
    EXPECT_EQ(shown(), "null");
    EXPECT_EQ(home.Read(outside, Updated), "0");
    run({[&] { return wet(); }});
    EXPECT_EQ(shown(), "2050 rain frost");
    EXPECT_EQ(home.Read(outside, Updated), std::to_string(UnixSeconds(home.Clock.Now().Wall)));
    // Only the wall clock jumps, so the forecast doesn't age. After exactly two hours on the
    // monotonic clock it is still valid.
    home.Clock.StepWall(24h);
    home.Advance(2h);
    EXPECT_EQ(shown(), "2050 rain frost");
    // Endpoints are updated every ten seconds, so the expiry shows after at most that long.
    home.Advance(10s);
    EXPECT_EQ(shown(), "null");
    EXPECT_EQ(home.Read(outside, Updated), "0");
}

TEST_F(WeatherTest, TheLastOutlookStandsUntilTheFirstForecast) {
    run({[&] { return wet(); }});
    const auto saved = *json::Decode<State>(home.Saved);
    // Starts a second helper from the saved state, as after a restart: it has the outlook but no
    // forecast.
    Trial next({.Weather = 1}, saved);
    const auto shows = [&] { return !next.IsClosed(dry) && !next.IsClosed(frostless); };
    EXPECT_TRUE(shows());
    next.Advance(2h);
    EXPECT_TRUE(shows());
    next.Advance(10s);
    EXPECT_TRUE(next.IsClosed(dry)) << "no forecast comes";

    Trial moved({.Weather = 1}, saved);
    moved.Write(outside, Latitude, Int(0));
    EXPECT_TRUE(moved.IsClosed(dry)) << "it was for another place";
}

TEST_F(WeatherTest, AFailureKeepsTheLastForecast) {
    run({[&] { return wet(); }});
    home.Happened();
    run({[&]() -> Result<http::Response> {
             // The write also sets the signal. Without it the loop would wait a minute on a clock
             // that nobody moves.
             home.Write(outside, Frost, Int(-100));  // makes it ask again at once
             return Error("connection refused");
         },
         [&] { return http::Response{.Status = 503}; }});
    // The 503 isn't in the log, as the context has ended by then. A new frost limit isn't a move,
    // so the old forecast stays.
    EXPECT_EQ(home.Happened(),
              "saved, 900:21, 900:22, 900:23, 900:24, 900:25, weather: connection refused");
    EXPECT_EQ(shown(), "2050 rain frost");
}

TEST_F(WeatherTest, AnAnswerForOldSettingsIsDropped) {
    run({[&] { return wet(); }});
    run({[&] {
        // Builds the answer before the write, so it belongs to the old place. The write clears the
        // forecast at once, and fetch must not bring it back.
        auto answer = wet();
        EXPECT_EQ(home.Write(outside, Longitude, Int(-1800000)), "ok");
        EXPECT_EQ(shown(), "null");  // the old weather isn't valid for another place
        return answer;
    }});
    EXPECT_EQ(shown(), "null");
}

TEST(Weather, IsAskedForSoonAfterAFailureAndEveryHalfHourOtherwise) {
    kit::Log log;
    Trial home({.Weather = 1}, {}, [&](Config& config) { config.Logf = log.Print(); });
    const auto context = Context::Root(home.Clock);
    kit::FakeClient service;
    service.Answer("", Error("no"));
    Scope life(context);
    Thread thread("weather", [&] { home.Own->RunWeather(life, service); });
    // No place is set yet, so the loop takes the usual pause without a request.
    home.Clock.AwaitTimer(30min);
    EXPECT_EQ(service.Requests().size(), 0U);
    EXPECT_EQ(home.Write(outside, Latitude, Int(0)), "ok");
    size_t requests = 0;
    for (const auto pause : {1min, 2min, 4min, 8min, 16min, 30min, 30min}) {
        EXPECT_TRUE(service.AwaitRequests(++requests));
        // Waits until the thread sleeps before moving the clock; otherwise the timer would start
        // after the move and never fire. The sixth pause would be 32 minutes but is capped at 30.
        home.Clock.AwaitTimer(pause);
        home.Clock.Advance(pause);
    }
    life.Cancel();
    thread.Join();
    // Every request failed with the same text, so there is one line.
    EXPECT_EQ(log.Text(), "weather: no\n");
}

TEST_F(WeatherTest, SettingsHaveLimits) {
    EXPECT_EQ(home.Read(outside, RainHours), "3");
    EXPECT_EQ(home.Write(outside, RainHours, Uint(0)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(outside, RainHours, Int(24)), "ok");
    EXPECT_EQ(home.Read(outside, RainHours), "24");
    EXPECT_EQ(home.Write(outside, Latitude, Int(900001)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(outside, Frost, Int(-1001)), "im: CONSTRAINT_ERROR");
    // This setting has no setter.
    EXPECT_EQ(home.Write(outside, Updated, Uint(0)), "im: UNSUPPORTED_WRITE");
    // The fixture's latitude is 481351, but a snapshot hides the location.
    EXPECT_EQ(home.Own->Snapshot().State.Weather->Latitude, 0);
}

}  // namespace
}  // namespace tarnwel::helper
