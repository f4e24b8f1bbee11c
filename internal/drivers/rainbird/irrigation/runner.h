#pragma once

#include <memory>

#include "base/thread.h"
#include "internal/drivers/rainbird/irrigation/policy.h"
#include "internal/drivers/rainbird/irrigation/target.h"
#include "platform/http/client.h"

namespace tarnwel::irrigation {

inline constexpr Duration ForecastTimeout = std::chrono::seconds(20);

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
