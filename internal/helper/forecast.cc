/*
 * Gets a weather forecast and reduces it to the temperature now and two flags, for rain soon and
 * for frost before the next 9:00. fetchForecast sends the query and hands the body to
 * readForecast, which decodes it, checks the current reading and lets lookAhead go through the
 * hours. The first check that fails ends the reading with an error, so a caller gets a whole
 * forecast or none. Nothing is kept between calls.
 */
#include "internal/helper/forecast.h"

#include <cmath>

#include "base/text.h"
#include "platform/json/record.h"

namespace tarnwel::helper {
namespace {

using namespace std::chrono_literals;

// An answer without these fields still decodes. The empty Celsius then tells a missing temperature
// from 0 °C, and a Time of 0 is refused as too old.
struct current {
    int64_t Time = 0;
    std::optional<double> Celsius;
};

// Lists of equal length with an entry for each hour.
struct hourly {
    std::vector<int64_t> Times;
    std::vector<std::optional<double>> Celsius;
    std::vector<std::optional<double>> Rain;     // millimetres in the hour before
    std::vector<std::optional<double>> Percent;  // the probability of rain

    // lookAhead uses one index for the four lists, so a shorter one would be read past its end.
    bool Complete() const {
        return !Times.empty() && Celsius.size() == Times.size() && Rain.size() == Times.size() &&
               Percent.size() == Times.size();
    }
};

struct serviceAnswer {
    current Current;
    hourly Hourly;
};

void Describe(json::Fields& fields, current& now) {
    fields("time", now.Time);
    fields("temperature_2m", now.Celsius);
}

void Describe(json::Fields& fields, hourly& hours) {
    fields("time", hours.Times);
    fields("temperature_2m", hours.Celsius);
    fields("precipitation", hours.Rain);
    fields("precipitation_probability", hours.Percent);
}

void Describe(json::Fields& fields, serviceAnswer& answer) {
    fields("current", answer.Current);
    fields("hourly", answer.Hourly);
}

constexpr size_t maxAnswer = 1 << 20;

// Rounded to two decimals, since the home's exact location is private.
std::string degrees(int64_t tenThousandths) {
    // 481351 becomes "48.14" and -115820 becomes "-11.58".
    return Format("{:.2f}", static_cast<double>(tenThousandths) / 10000);
}

std::string query(const Weather& settings) {
    // Two days are enough to reach the next 9:00, which is about a day away at most. The times are
    // asked for as Unix times because hourly has them as integers.
    return "current=temperature_2m&forecast_days=2"
           "&hourly=temperature_2m%2Cprecipitation%2Cprecipitation_probability"
           "&latitude=" +
           degrees(settings.Latitude) + "&longitude=" + degrees(settings.Longitude) +
           "&past_hours=1&timeformat=unixtime&timezone=UTC";
}

bool plausible(double celsius) { return celsius >= -80 && celsius <= 60; }

// The next 9:00 in the home's time zone.
WallTime nextMorning(WallTime now, const zone::Zone& zone) {
    const auto today = zone.At(now);
    zone::Civil nine{.Year = today.Year, .Month = today.Month, .Day = today.Day, .Hour = 9};
    // At 9:00 sharp, the next morning is tomorrow's. On the last day of a month, Day goes past its
    // end and zone.When has to carry it over.
    if (now >= zone.When(nine)) nine.Day++;
    return zone.When(nine);
}

// An unknown amount counts as dry, but an unknown probability as certain, so that the amount
// decides. 0.2 mm at 50 % is rain, 0.3 mm at 40 % isn't. An implausible amount is an error at any
// probability.
Result<bool> rains(const hourly& hours, size_t i) {
    const auto rain = hours.Rain[i];
    if (!rain) return false;
    if (*rain < 0 || *rain > 500) return Error("implausible rain");
    return *rain >= 0.2 && hours.Percent[i].value_or(100) >= 50;
}

// `below` is in hundredths of a degree, and the temperature is rounded to the same unit: with a
// limit of 0, -0.004 becomes 0 and isn't frost, but -0.01 becomes -1 and is.
Result<bool> freezes(const hourly& hours, size_t i, int64_t below) {
    const auto celsius = hours.Celsius[i];
    if (!celsius) return false;
    if (!plausible(*celsius)) return Error("implausible hourly temperature");
    return std::llround(*celsius * 100) < below;
}

// Checks the hours that haven't ended. An entry has the temperature at its time, and the rain of
// the hour before.
Result<void> lookAhead(const hourly& hours, const Weather& settings, const zone::Zone& zone,
                       forecast& into) {
    const WallTime now = into.At.Wall;
    const WallTime rainEnd = now + std::chrono::hours(settings.RainHours);
    const WallTime morning = nextMorning(now, zone);
    bool reachesMorning = false;
    for (size_t i = 0; i < hours.Times.size(); i++) {
        // Comes before the past hours are skipped, so their order is checked too.
        if (i > 0 && hours.Times[i] <= hours.Times[i - 1]) return Error("hours out of order");
        const WallTime time = FromUnix(hours.Times[i]);
        if (time <= now - 1h) continue;
        // The entry for 8:00 is enough, since it stands for the hour until 9:00.
        reachesMorning |= time >= morning - 1h;
        TRY(const bool rain, rains(hours, i));
        // An entry's rain fell in the hour before it, hence the extra hour. At 22:00 with
        // RainHours 3, the entries for 23:00, 0:00 and 1:00 count; the one for 2:00 is rain after
        // the end.
        into.RainSoon |= rain && time > now && time < rainEnd + 1h;
        // The loop goes on after the morning, because the hours that count for rain can reach
        // beyond it.
        if (time >= morning) continue;
        TRY(const bool frost, freezes(hours, i, settings.Frost));
        into.Frost |= frost;
    }
    if (!reachesMorning) return Error("the forecast ends before the morning");
    return {};
}

}  // namespace

Result<forecast> fetchForecast(const Context& context, http::Client& client,
                               const std::string& site, const Weather& settings,
                               const zone::Zone& zone) {
    http::ClientRequest request;
    request.Url = site + "/v1/forecast?" + query(settings);
    request.MaxBodySize = maxAnswer;
    const auto answer = client.Do(context, request);
    if (!answer) return Wrap("weather", answer.error());
    if (answer->Status != 200) return Error("weather: " + answer->StatusText());
    // The time is taken after the answer has arrived, so the age of the reading includes the wait.
    auto read = readForecast(answer->Body, settings, context.Time().Now(), zone);
    if (!read) return Wrap("weather", read.error());
    return read;
}

Result<forecast> readForecast(std::string_view text, const Weather& settings, const Moment& now,
                              const zone::Zone& zone) {
    TRY(const auto answer, json::Decode<serviceAnswer>(text));
    const auto& current = answer.Current;
    if (!current.Celsius || !plausible(*current.Celsius)) return Error("no plausible temperature");
    const WallTime time = FromUnix(current.Time);
    if (time < now.Wall - 2h || time > now.Wall + 1h) return Error("the reading isn't from now");
    // Must come before lookAhead, which relies on lists of equal length.
    if (!answer.Hourly.Complete()) return Error("no hourly forecast");
    forecast result{.At = now, .Celsius = *current.Celsius};
    TRY(lookAhead(answer.Hourly, settings, zone, result));
    return result;
}

}  // namespace tarnwel::helper
