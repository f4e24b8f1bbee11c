/*
 * Tests how forecasts are read and fetched. Most cases take the answer that forecastAnswer makes,
 * which is dry, 10 °C in each hour and 20.5 °C now, and change one entry of it. A flag or an error
 * in the text from show therefore comes from that entry. The last test runs fetchForecast against
 * a server on this machine.
 */
#include "internal/helper/forecast.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>

#include "base/text.h"
#include "base/time_text.h"
#include "internal/helper/fake_forecast_test.h"
#include "internal/meteo/site.h"
#include "platform/http/server.h"
#include "tests/kit/clock.h"

namespace tarnwel::helper {
namespace {

WallTime at(const char* text) { return ParseTime(text).value(); }

// "20.5", with "rain" and "frost" if they are expected.
std::string show(const Result<forecast>& read) {
    // An error gives its text in place of the forecast, so one table can expect both.
    if (!read) return read.error().Text();
    return Format("{}{}{}", read->Celsius, read->RainSoon ? " rain" : "",
                  read->Frost ? " frost" : "");
}

class Forecast : public testing::Test {
protected:
    std::string read(const forecastAnswer& from) {
        return show(readForecast(from.Text(), settings, {.Wall = now}, berlin));
    }

    // In Berlin it is 22:00: entry 1 of an answer is now, entry 12 is 9:00 tomorrow.
    const WallTime now = at("2026-01-10T21:00:00Z");
    const zone::Zone berlin = *zone::Zone::Load("Europe/Berlin");
    // The place is in ten-thousandths of a degree: 48.1351 and -11.5820.
    Weather settings{.Latitude = 481351, .Longitude = -115820, .Set = true, .RainHours = 3};
};

TEST_F(Forecast, RainCountsWhenItIsSoonAndLikely) {
    // Entry 3 is midnight, so its rain falls from 23:00 on. Entry 20 is too late to count as rain
    // soon, yet its amount is still checked. Entry 0 is over and skipped before that check.
    const struct {
        size_t hour;  // the entry; its rain falls in the hour before
        const char* rain;
        const char* percent;
        const char* want;
    } cases[] = {
        {3, "0.3", "null", "20.5 rain"},
        {3, "0.2", "50", "20.5 rain"},
        {3, "0.3", "40", "20.5"},
        {3, "0.1", "90", "20.5"},
        {1, "9", "100", "20.5"},  // this hour is over
        {4, "9", "100", "20.5 rain"},
        {5, "9", "100", "20.5"},  // after the three hours that count
        {3, "null", "100", "20.5"},
        {3, "501", "0", "implausible rain"},
        {20, "-1", "0", "implausible rain"},
        {0, "-1", "0", "20.5"},
    };
    for (const auto& c : cases) {
        forecastAnswer from(now, 48);
        from.Rain[c.hour] = c.rain;
        from.Percent[c.hour] = c.percent;
        EXPECT_EQ(read(from), c.want) << c.hour << ": " << c.rain << " at " << c.percent;
    }
}

TEST_F(Forecast, FrostCountsUntilTheMorning) {
    // Entry 11, for 8:00, is the last that can bring frost. From entry 12 on, temperatures aren't
    // even checked, so -500 passes there. Entry 0 has ended, but entry 1 is the hour that begins
    // now.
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
        forecastAnswer from(now, 48);
        from.Celsius[c.hour] = c.celsius;
        EXPECT_EQ(read(from), c.want) << c.hour << ": " << c.celsius;
    }
}

TEST_F(Forecast, ImplausibleAnswersAreRefused) {
    // A reading of exactly two hours ago is still taken, and one second more is too old. Changing
    // Time here leaves Times alone, since the constructor has already filled them.
    const struct {
        const char* want;
        std::function<void(forecastAnswer&)> change;
    } cases[] = {
        {"the reading isn't from now", [](forecastAnswer& from) { from.Time -= 2 * 3600 + 1; }},
        {"the reading isn't from now", [](forecastAnswer& from) { from.Time = INT64_MAX; }},
        {"20.5", [](forecastAnswer& from) { from.Time -= 2 * 3600; }},
        {"no plausible temperature", [](forecastAnswer& from) { from.Now = "null"; }},
        {"no plausible temperature", [](forecastAnswer& from) { from.Now = "60.1"; }},
        {"no hourly forecast", [](forecastAnswer& from) { from.Celsius.pop_back(); }},
        {"hours out of order", [](forecastAnswer& from) { from.Times[2] = from.Times[1]; }},
    };
    for (const auto& c : cases) {
        forecastAnswer from(now, 48);
        c.change(from);
        EXPECT_EQ(read(from), c.want);
    }
    EXPECT_EQ(read(forecastAnswer(now, 0)), "no hourly forecast");
    // Eleven entries end at 7:00. The twelfth is for 8:00 and covers the hour up to 9:00.
    EXPECT_EQ(read(forecastAnswer(now, 11)), "the forecast ends before the morning");
    EXPECT_EQ(read(forecastAnswer(now, 12)), "20.5");
    // The first text isn't JSON, and the second has a word where a number belongs, so neither
    // decodes.
    for (const char* text : {"<html>", R"({"current":{"temperature_2m":"warm"}})"}) {
        EXPECT_FALSE(readForecast(text, settings, {.Wall = now}, berlin)) << text;
    }
}

TEST_F(Forecast, FromTenOnTheMorningIsTomorrows) {
    // This is 10:00 in Berlin, an hour after today's 9:00.
    const auto ten = at("2026-01-10T09:00:00Z");
    const auto until = [&](size_t hours) {
        return show(
            readForecast(forecastAnswer(ten, hours).Text(), settings, {.Wall = ten}, berlin));
    };
    // The entries start at 9:00 in Berlin. Twelve of them end at 20:00 today, while 24 end at 8:00
    // tomorrow, which is just enough.
    EXPECT_EQ(until(12), "the forecast ends before the morning");
    EXPECT_EQ(until(24), "20.5");
}

TEST_F(Forecast, IsAskedForThePlaceToAKilometre) {
    kit::FakeClock clock;
    clock.SetWall(now);
    const auto context = Context::Root(clock);
    http::Response answer;
    std::string asked;
    // The handler refers to `answer` and `asked`, so the test can set the next answer and then see
    // what was asked for.
    http::Server server(context, [&](const Context&, const http::Request& request) {
        asked = request.Target;
        return answer;
    });
    // Port 0 lets the system choose a free port, which is then read from the listener.
    auto listener = *net::TcpListener::Listen({net::Address::Loopback4(), 0});
    const auto site = Format("http://127.0.0.1:{}", listener->Local().Port);
    server.Listen(std::move(listener));
    // Must be set before `fetch` runs, as that calls meteo::Site() each time.
    setenv("TARNWEL_FORECAST", site.c_str(), 1);
    const auto client = http::NewClient();
    const auto fetch = [&] {
        return show(fetchForecast(context, *client, meteo::Site(), settings, berlin));
    };
    answer.Body = forecastAnswer(now, 48).Text();
    EXPECT_EQ(fetch(), "20.5");
    EXPECT_EQ(asked,
              "/v1/forecast?current=temperature_2m&forecast_days=2"
              "&hourly=temperature_2m%2Cprecipitation%2Cprecipitation_probability"
              "&latitude=48.14&longitude=-11.58&past_hours=1&timeformat=unixtime&timezone=UTC");
    // An empty object decodes, so the error comes from the check of the temperature and not from
    // the parser.
    answer.Body = "{}";
    EXPECT_EQ(fetch(), "weather: no plausible temperature");
    answer.Status = 404;
    EXPECT_EQ(fetch(), "weather: 404 Not Found");
    server.Close();
    // The text of a failed connection depends on the system, so just its start is checked, and
    // that it doesn't give the place away.
    const auto failed = fetch();
    EXPECT_EQ(failed.find("weather: "), 0U);
    EXPECT_EQ(failed.find("48.14"), std::string::npos) << failed;
}

}  // namespace
}  // namespace tarnwel::helper
