#include "internal/helper/forecast.h"

#include <gtest/gtest.h>

#include <functional>

#include "base/text.h"
#include "base/time_text.h"
#include "tests/kit/clock.h"

namespace tarnwel::helper {
namespace {

using namespace std::chrono_literals;

std::string list(const std::vector<std::string>& items) {
    std::string text;
    for (const auto& item : items) text += (text.empty() ? "" : ",") + item;
    return '[' + text + ']';
}

// A forecast as the service sends it, in JSON's words: from the hour before `now`, 10 °C and dry.
struct answer {
    answer(WallTime now, size_t hours)
        : Time(UnixSeconds(now)), Celsius(hours, "10.0"), Rain(hours, "0.00"), Percent(hours, "0") {
        for (size_t i = 0; i < hours; i++) {
            Times.push_back(std::to_string((Time / 3600 + static_cast<int64_t>(i) - 1) * 3600));
        }
    }

    std::string Text() const {
        return Format(
            R"({{"elevation":519,"current":{{"time":{},"temperature_2m":{}}},"hourly":{{"time":{},)"
            R"("temperature_2m":{},"precipitation":{},"precipitation_probability":{}}}}})",
            Time, Now, list(Times), list(Celsius), list(Rain), list(Percent));
    }

    int64_t Time;
    std::string Now = "20.5";
    std::vector<std::string> Times;
    std::vector<std::string> Celsius;
    std::vector<std::string> Rain;
    std::vector<std::string> Percent;
};

WallTime at(const char* text) {
    WallTime time;
    EXPECT_TRUE(ParseTime(text, time));
    return time;
}

// "20.5", and "rain" and "frost" when they are expected.
std::string show(const Result<forecast>& read) {
    if (!read) return read.error().Text();
    return Format("{}{}{}", read->Celsius, read->RainSoon ? " rain" : "",
                  read->Frost ? " frost" : "");
}

class Forecast : public testing::Test {
protected:
    std::string read(const answer& from) {
        return show(readForecast(from.Text(), settings, {.Wall = now}, berlin));
    }

    // In Berlin it is 22:00: entry 1 of an answer is now, entry 12 is 9:00 tomorrow.
    const WallTime now = at("2026-01-10T21:00:00Z");
    const zone::Zone berlin = *zone::Zone::Load("Europe/Berlin");
    Weather settings{.Latitude = 481351, .Longitude = -115820, .Set = true, .RainHours = 3};
};

TEST_F(Forecast, RainCountsWhenItIsSoonAndLikely) {
    const struct {
        size_t hour;  // the entry: rain falls in the hour before it
        const char* rain;
        const char* percent;
        const char* want;
    } cases[] = {
        {3, "0.3", "null", "20.5 rain"},
        {3, "0.2", "50", "20.5 rain"},
        {3, "0.3", "40", "20.5"},
        {3, "0.1", "90", "20.5"},
        {1, "9", "100", "20.5"},  // over
        {4, "9", "100", "20.5 rain"},
        {5, "9", "100", "20.5"},  // after three hours
        {3, "null", "100", "20.5"},
        {3, "501", "0", "implausible rain"},
        {20, "-1", "0", "implausible rain"},
        {0, "-1", "0", "20.5"},
    };
    for (const auto& c : cases) {
        answer from(now, 48);
        from.Rain[c.hour] = c.rain;
        from.Percent[c.hour] = c.percent;
        EXPECT_EQ(read(from), c.want) << c.hour << ": " << c.rain << " at " << c.percent;
    }
}

TEST_F(Forecast, FrostCountsUntilTheMorning) {
    const struct {
        size_t hour;
        const char* celsius;
        int64_t below;
        const char* want;
    } cases[] = {
        {6, "-0.004", 0, "20.5"},       {6, "-0.01", 0, "20.5 frost"},
        {6, "1.99", 200, "20.5 frost"}, {6, "null", 0, "20.5"},
        {11, "-5", 0, "20.5 frost"},    {12, "-5", 0, "20.5"},
        {12, "-500", 0, "20.5"},        {0, "-5", 0, "20.5"},
        {1, "-5", 0, "20.5 frost"},     {6, "61", 0, "implausible hourly temperature"},
    };
    for (const auto& c : cases) {
        settings.Frost = c.below;
        answer from(now, 48);
        from.Celsius[c.hour] = c.celsius;
        EXPECT_EQ(read(from), c.want) << c.hour << ": " << c.celsius;
    }
}

TEST_F(Forecast, ImplausibleAnswersAreRefused) {
    const struct {
        const char* want;
        std::function<void(answer&)> change;
    } cases[] = {
        {"the reading isn't from now", [](answer& from) { from.Time -= 2 * 3600 + 1; }},
        {"the reading isn't from now", [](answer& from) { from.Time = INT64_MAX; }},
        {"20.5", [](answer& from) { from.Time -= 2 * 3600; }},
        {"no plausible temperature", [](answer& from) { from.Now = "null"; }},
        {"no plausible temperature", [](answer& from) { from.Now = "60.1"; }},
        {"no hourly forecast", [](answer& from) { from.Celsius.pop_back(); }},
        {"hours out of order", [](answer& from) { from.Times[2] = from.Times[1]; }},
    };
    for (const auto& c : cases) {
        answer from(now, 48);
        c.change(from);
        EXPECT_EQ(read(from), c.want);
    }
    EXPECT_EQ(read(answer(now, 0)), "no hourly forecast");
    EXPECT_EQ(read(answer(now, 11)), "the forecast ends before the morning");
    EXPECT_EQ(read(answer(now, 12)), "20.5");
    for (const char* text : {"<html>", R"({"current":{"temperature_2m":"warm"}})"}) {
        EXPECT_FALSE(readForecast(text, settings, {.Wall = now}, berlin)) << text;
    }
}

TEST_F(Forecast, FromTenOnTheMorningIsTomorrows) {
    const auto ten = at("2026-01-10T09:00:00Z");
    const auto until = [&](size_t hours) {
        return show(readForecast(answer(ten, hours).Text(), settings, {.Wall = ten}, berlin));
    };
    EXPECT_EQ(until(12), "the forecast ends before the morning");
    EXPECT_EQ(until(24), "20.5");
}

// Answers with what the test says, and keeps what it was asked.
class FakeService final : public http::Client {
public:
    Result<http::Response> Do(const Context&, const http::ClientRequest& request) override {
        asked = request.Url;
        return answer;
    }

    std::string asked;
    Result<http::Response> answer = http::Response{};
};

TEST_F(Forecast, IsAskedForThePlaceToAKilometre) {
    kit::FakeClock clock;
    clock.SetWall(now);
    FakeService service;
    const auto fetch = [&] {
        return show(
            fetchForecast(Context::Root(clock), service, "http://[::1]:1", settings, berlin));
    };
    service.answer->Body = answer(now, 48).Text();
    EXPECT_EQ(fetch(), "20.5");
    EXPECT_EQ(service.asked,
              "http://[::1]:1/v1/forecast?current=temperature_2m&forecast_days=2"
              "&hourly=temperature_2m%2Cprecipitation%2Cprecipitation_probability"
              "&latitude=48.14&longitude=-11.58&past_hours=1&timeformat=unixtime&timezone=UTC");
    service.answer->Body = "{}";
    EXPECT_EQ(fetch(), "weather: no plausible temperature");
    service.answer->Status = 404;
    EXPECT_EQ(fetch(), "weather: 404 Not Found");
    service.answer = Error("connection refused");
    EXPECT_EQ(fetch(), "weather: connection refused");
}

}  // namespace
}  // namespace tarnwel::helper
