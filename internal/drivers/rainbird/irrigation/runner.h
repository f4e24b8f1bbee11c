#pragma once

#include <memory>

#include "base/thread.h"
#include "internal/drivers/rainbird/irrigation/policy.h"
#include "internal/drivers/rainbird/irrigation/target.h"
#include "platform/http/client.h"

namespace tarnwel::irrigation {

inline constexpr Duration ForecastTimeout = std::chrono::seconds(20);

// When the check after this time is due: at minute 35 of an hour of UTC.
WallTime Next(WallTime time);

// Once an hour, and a minute after its start, it fetches the forecast and sets the controller's
// clock, program and rain delay. A check that fails is logged and not tried again before the next.
class Runner {
public:
    // Runs on a thread of its own until `context` ends. `target` must outlive it.
    Runner(const Context& context, Plan plan, Target& target, std::unique_ptr<http::Client> web,
           Logf logf);
    // Waits for a check in progress, which undoes what it has half written.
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
