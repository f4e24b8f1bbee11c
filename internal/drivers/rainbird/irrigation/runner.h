#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "base/thread.h"
#include "internal/drivers/rainbird/irrigation/policy.h"
#include "platform/http/client.h"

// This package adapts a sprinkler controller's own schedule to the weather.
namespace tarnwel::irrigation {

// What the runner needs from a controller.

inline constexpr ErrorKind ErrZoneBusy{
    "rainbird: a zone is running or queued; schedule work waits for the next check"};

// A write and its undo both failed. The controller may have no start time now.
inline constexpr ErrorKind ErrHalfWritten{"rainbird: the schedule is half written"};

struct Program {
    uint8_t Days = 0;  // a bit for each weekday, in the controller's order
    int Minutes = 0;   // for each of the zones 1 and 2
    int Start = 0;
    int Evening = 0;  // a second start; 0 is none
};

// Without `apply` an operation only logs what it would do. All changes are read back.
class Schedule {
public:
    virtual ~Schedule() = default;

    // Before its very first change it saves the original schedule to the file `backup`.
    virtual Result<void> Configure(const Context& context, const Program& program,
                                   const std::string& backup, bool apply, const Logf& logf) = 0;
    virtual Result<int> RainDelay(const Context& context) = 0;  // in days
    virtual Result<void> SetRainDelay(const Context& context, int days) = 0;
    virtual Result<void> SyncClock(const Context& context, WallTime time, const zone::Zone& zone,
                                   bool apply, const Logf& logf) = 0;
};

class Target {
public:
    using Work = std::function<Result<void>(Schedule&)>;

    virtual ~Target() = default;

    // Runs the work while no zone waters and none can start. Fails with ErrZoneBusy if one is
    // active or queued.
    virtual Result<void> Maintain(const Context& context, const Work& work) = 0;
};

inline constexpr Duration ForecastTimeout = std::chrono::seconds(20);

// The forecast as the service sends it: a list for each quantity, with an entry for each hour.
struct Weather {
    struct Lists {
        std::vector<int64_t> Time;  // in Unix seconds
        std::vector<std::optional<double>> Rain, Probability, ET0;
    } Hourly;
    struct Names {
        std::string Time, Rain, Probability, ET0;
    } Units;

    std::optional<WallTime> Sent;  // by the service's clock
};

Result<Weather> ParseWeather(std::string_view answer);
Result<Weather> FetchWeather(const Context& context, http::Client& web, const Policy& policy);

struct Decision {
    double RainMM = 0;      // in the next 24 hours, where it is likely enough
    double ET0DailyMM = 0;  // the mean of the next seven days
    bool Delay = false;
    irrigation::Program Program;
};

// The program for the coming week. Fails unless the forecast covers seven whole days with plausible
// values.
Result<Decision> Decide(const Weather& weather, const Policy& policy, WallTime now,
                        const zone::Zone& zone);

// The time of the next check after `time`: at minute 35 of an hour in UTC.
WallTime Next(WallTime time);

// Checks a minute after its start and then once an hour: it fetches the forecast and sets the
// controller's clock, program and rain delay. A failed check is logged; the next one is the retry.
class Runner {
public:
    // Runs on a thread of its own until `context` ends. `target` must outlive it.
    Runner(const Context& context, Plan plan, Target& target, std::unique_ptr<http::Client> web,
           Logf logf);
    // Waits for a check in progress to undo a half-written schedule.
    ~Runner();

private:
    void run();
    Result<void> check(const Context& context);
    Result<void> delayForRain(const Context& context, Schedule& schedule, bool wanted);

    const Plan plan;
    Target& target;
    const std::unique_ptr<http::Client> web;
    const Logf logf;

    Scope life;
    Thread thread;
};

}  // namespace tarnwel::irrigation
