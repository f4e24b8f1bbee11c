/*
 * Once an hour a thread turns a week of hourly forecast into a watering program and a rain delay,
 * and brings the controller in line with them. FetchWeather downloads and decodes the lists,
 * Decide checks them and works out the decision without any I/O, and check hands that to a
 * Schedule inside one Maintain call. A forecast that can't be fetched or that Decide refuses ends
 * the check before the controller is touched. The thread sleeps and works under the scope life, so
 * cancelling that stops both.
 */
#include "internal/drivers/rainbird/irrigation/runner.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "base/text.h"
#include "base/wait.h"
#include "internal/meteo/site.h"
#include "platform/http/headers.h"
#include "platform/json/record.h"

namespace tarnwel::irrigation {
namespace {

using namespace std::chrono_literals;

constexpr auto checkMinute = 35min;
constexpr auto firstCheckAfter = 60s;
constexpr auto checkTimeout = 90s;
constexpr auto stopTimeout = 60s;  // longer than a controller's undo may take
constexpr Duration clockTolerance = 2min;

constexpr size_t maxAnswerSize = 1 << 20;
constexpr int64_t secondsPerHour = 3600;
constexpr int hoursPerDay = 24;
constexpr int daysPerWeek = 7;
constexpr int hoursPerWeek = hoursPerDay * daysPerWeek;

// The watering days that the water district allows for group F.
constexpr uint8_t oneDay = 0b0100'0000;
constexpr uint8_t twoDays = 0b0100'0100;
// Adds bit 4 to the bits 2 and 6 of twoDays, so a change between them keeps those two days.
constexpr uint8_t threeDays = 0b0101'0100;
constexpr uint8_t daysByMonth[12] = {oneDay,    oneDay,    twoDays, twoDays, threeDays, threeDays,
                                     threeDays, threeDays, twoDays, twoDays, oneDay,    oneDay};

template <class Quantities>
void describeQuantities(json::Fields& fields, Quantities& quantities) {
    fields("time", quantities.Time);
    fields("precipitation", quantities.Rain);
    fields("precipitation_probability", quantities.Probability);
    fields("et0_fao_evapotranspiration", quantities.ET0);
}

// Equal lengths let sampleAt use one index for all lists. Empty lists pass here; comingWeek then
// refuses them for having 0 hours.
bool isWhatWasAsked(const Weather& weather) {
    const auto& hourly = weather.Hourly;
    const auto& units = weather.Units;
    const auto count = hourly.Time.size();
    return hourly.Rain.size() == count && hourly.Probability.size() == count &&
           hourly.ET0.size() == count && units.Time == "unixtime" && units.Rain == "mm" &&
           units.Probability == "%" && units.ET0 == "mm";
}

struct sample {
    double rain, probability, et0;
};

Result<sample> sampleAt(const Weather::Lists& hourly, size_t i) {
    // A null becomes -1, so the test for negative values refuses it too.
    const sample read{hourly.Rain[i].value_or(-1), hourly.Probability[i].value_or(-1),
                      hourly.ET0[i].value_or(-1)};
    for (const double value : {read.rain, read.probability, read.et0}) {
        if (std::isfinite(value) && value >= 0) continue;
        return Error("irrigation: a weather sample is missing or invalid");
    }
    if (read.rain > 300 || read.probability > 100 || read.et0 > 5) {
        return Error("irrigation: a weather sample is implausible");
    }
    return read;
}

// The samples from the start of the current hour in UTC, whatever the time zone.
Result<std::vector<sample>> comingWeek(const Weather::Lists& hourly, WallTime now) {
    const int64_t start = UnixSeconds(std::chrono::floor<std::chrono::hours>(now));
    std::vector<sample> week;
    for (size_t i = 0; i < hourly.Time.size(); i++) {
        const int64_t time = hourly.Time[i];
        // The first comparison keeps the subtraction from overflowing, as the times come from
        // outside.
        if (i > 0 &&
            (time < INT64_MIN + secondsPerHour || time - secondsPerHour != hourly.Time[i - 1])) {
            return Error("irrigation: the weather isn't hourly");
        }
        if (time < start || time >= start + hoursPerWeek * secondsPerHour) continue;
        // Neighbours are an hour apart by now, so this fails only at the first kept sample: the
        // list begins too late or off the hour.
        if (time != start + std::ssize(week) * secondsPerHour) {
            return Error("irrigation: the weather has a gap");
        }
        TRY(const auto hour, sampleAt(hourly, i));
        week.push_back(hour);
    }
    if (std::ssize(week) != hoursPerWeek) {
        return Errorf("irrigation: need seven whole days of forecast, got {} hours", week.size());
    }
    return week;
}

// With a baseline of 90 minutes at 6 mm, an ET0 of 8 mm gives 120 minutes a week, if the limits
// allow it: 40 on each of July's three days.
Program programFor(const Policy& policy, double dailyET0, int month) {
    const double weekly =
        std::clamp(policy.BaselineWeeklyMinutes * dailyET0 / policy.ReferenceDailyET0,
                   policy.MinWeeklyMinutes, policy.MaxWeeklyMinutes);
    const uint8_t days = daysByMonth[month - 1];
    // Divides by the days in the month's table, before any extra one: in March, 90 a week is 45 on
    // two days, and the extra day adds another 45.
    const auto minutes = static_cast<int>(std::lround(weekly / std::popcount(days)));
    return {
        // The extra day doesn't shorten the other days.
        .Days = policy.ExtraShoulderDay && days == twoDays ? threeDays : days,
        .Minutes = std::clamp(minutes, 1, MaxMinutes),
        .Start = policy.StartMinute,
        .Evening = policy.EveningStartMinute,
    };
}

}  // namespace

void Describe(json::Fields& fields, Weather::Lists& lists) { describeQuantities(fields, lists); }
void Describe(json::Fields& fields, Weather::Names& units) { describeQuantities(fields, units); }
void Describe(json::Fields& fields, Weather& weather) {
    fields("hourly", weather.Hourly);
    fields("hourly_units", weather.Units);
}

Result<Weather> ParseWeather(std::string_view answer) {
    return json::Decode<Weather>(answer, {.FirstOnly = true});
}

Result<Weather> FetchWeather(const Context& context, http::Client& web, const Policy& policy) {
    constexpr std::string_view failed = "irrigation: weather";
    // Eight days, because seven from the current hour reach into an eighth: at 23:00 UTC, 23 of
    // the 192 hours are past and 169 remain, where comingWeek needs 168.
    const auto url = Format(
        "{}/v1/forecast?forecast_days=8"
        "&hourly=precipitation%2Cprecipitation_probability%2Cet0_fao_evapotranspiration"
        "&latitude={:.3f}&longitude={:.3f}&timeformat=unixtime&timezone=UTC",
        meteo::Site(), policy.Latitude, policy.Longitude);
    const auto answer = web.Do(context, {.Url = url, .MaxBodySize = maxAnswerSize});
    if (!answer) return Wrap(failed, answer.error());
    if (answer->Status != 200) return Errorf("{}: HTTP {}", failed, answer->Status);
    auto weather = ParseWeather(answer->Body);
    if (!weather) return Wrap(failed, weather.error());
    weather->Sent = http::DateOf(answer->Headers);
    return weather;
}

Result<Decision> Decide(const Weather& weather, const Policy& policy, WallTime now,
                        const zone::Zone& zone) {
    TRY(policy.Validate());
    if (!isWhatWasAsked(weather)) {
        return Error("irrigation: weather arrays or units aren't what was asked for");
    }
    TRY(const auto week, comingWeek(weather.Hourly, now));

    Decision decision;
    // Rain isn't weighted by its chance: at a limit of 50, 4 mm at 60% and 3 mm at 40% count as 4
    // mm.
    for (const auto& hour : std::span(week).first(hoursPerDay)) {
        if (hour.probability >= policy.RainProbability) decision.RainMM += hour.rain;
    }
    double et0 = 0;
    for (const auto& hour : week) et0 += hour.et0;
    decision.ET0DailyMM = et0 / daysPerWeek;
    decision.Delay = decision.RainMM >= policy.RainMM;
    // The month is the local one: at 02:00 UTC on 1 May it is still April in Los Angeles, with two
    // days instead of three.
    decision.Program = programFor(policy, decision.ET0DailyMM, zone.At(now).Month);
    return decision;
}

// The result is strictly later, so the loop in run can't spin: 10:20 gives 10:35, but 10:35 sharp
// gives 11:35.
WallTime Next(WallTime time) {
    const WallTime due = std::chrono::floor<std::chrono::hours>(time) + checkMinute;
    return due > time ? due : due + 1h;
}

// The thread is the last member, so the others are ready when run starts to use them.
Runner::Runner(const Context& context, Plan plan, Target& target, std::unique_ptr<http::Client> web,
               Logf logf)
    : plan(std::move(plan)),
      target(target),
      web(std::move(web)),
      logf(std::move(logf)),
      life(context),
      thread("irrigation", [this] {
          if (const auto crash = CrashOf([this] { run(); })) {
              this->logf("irrigation: stopped: " + *crash);
          }
      }) {
    this->logf("irrigation: Rain Bird {}, checks at minute {} of each hour ({}){}",
               this->plan.Serial, checkMinute.count(), this->plan.Zone.Name(),
               this->plan.Policy.DryRun ? ", dry run" : "");
}

Runner::~Runner() {
    life.Cancel();
    // The deadline hangs on a detached context, since life itself has just been cancelled and
    // would leave no time to wait for an undo.
    if (!thread.JoinUntil(Scope(life.Detached(), stopTimeout))) {
        logf("irrigation: still writing the controller after a minute; stopping anyway");
    }
}

void Runner::run() {
    Duration pause = firstCheckAfter;
    while (Sleep(life, pause)) {
        const auto checked = check(Scope(life, checkTimeout));
        if (!checked && Is(checked.error(), ErrZoneBusy)) {
            logf("irrigation: water is running; the schedule waits for the next check");
        } else if (!checked && Is(checked.error(), ErrHalfWritten)) {
            // Logged even during a stop, and without the claim below that the last schedule is
            // kept, which wouldn't hold here.
            logf(checked.error().Text());
        } else if (!checked && !life.Ended()) {
            // Once life has ended, a failure is most likely just the stop itself, so it isn't
            // logged.
            logf("{}; the controller keeps its last schedule", checked.error());
        }
        const auto now = life.Time().Now().Wall;
        // Worked out anew after each check, so its length doesn't shift the next one: a check that
        // ends at 10:36:30 is followed by a pause of 58.5 minutes.
        pause = Next(now) - now;
    }
}

Result<void> Runner::check(const Context& context) {
    const auto& policy = plan.Policy;
    const auto now = context.Time().Now().Wall;
    TRY(const auto weather, FetchWeather(context, *web, policy));
    TRY(const auto decision, Decide(weather, policy, now, plan.Zone));
    logf(
        "irrigation{}: forecast ET0 {:.2f} mm/day, next-24h rain at >={:.0f}% {:.2f} mm; rain "
        "delay {}",
        policy.DryRun ? " (dry run)" : "", decision.ET0DailyMM, policy.RainProbability,
        decision.RainMM, decision.Delay);

    // After a power cut our own clock may be hours behind while the controller's is right.
    const bool knowsTime = weather.Sent && std::chrono::abs(context.Time().Now().Wall -
                                                            *weather.Sent) <= clockTolerance;
    if (!knowsTime)
        logf("irrigation: the clock here may be wrong; the controller's stays as it is");

    // One Maintain call covers all three steps, so no zone can start between them. The work refers
    // to locals of this method and must run before Maintain returns.
    return target.Maintain(context, [&](Schedule& schedule) -> Result<void> {
        const bool apply = !policy.DryRun;
        if (knowsTime) {
            TRY(schedule.SyncClock(context, context.Time().Now().Wall, plan.Zone, apply, logf));
        }
        TRY(schedule.Configure(context, decision.Program, plan.Backup, apply, logf));
        return delayForRain(context, schedule, decision.Delay);
    });
}

// A person may have set the existing delay, so it is never shortened.
Result<void> Runner::delayForRain(const Context& context, Schedule& schedule, bool wanted) {
    TRY(const int days, schedule.RainDelay(context));
    if (days > 0) {
        logf("irrigation: rain delay of {} days left as it is", days);
    } else if (wanted && plan.Policy.DryRun) {
        // SetRainDelay has no `apply` parameter, so the dry run has to be caught here.
        logf("irrigation: would set a one-day rain delay");
    } else if (wanted) {
        // If rain is still forecast when this day has run out, a later check sets another. A delay
        // isn't lifted when the forecast improves.
        TRY(schedule.SetRainDelay(context, 1));
        logf("irrigation: one-day rain delay set and read back");
    }
    return {};
}

}  // namespace tarnwel::irrigation
