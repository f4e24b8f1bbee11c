#include "internal/drivers/rainbird/irrigation/runner.h"

#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/rainbird/irrigation/weather.h"

namespace tarnwel::irrigation {
namespace {

using namespace std::chrono_literals;

constexpr auto checkMinute = 35min;
constexpr auto firstCheckAfter = 60s;
constexpr auto checkTimeout = 90s;
constexpr auto stopTimeout = 60s;  // longer than a controller's undo may take
constexpr Duration clockTolerance = 2min;

}  // namespace

WallTime Next(WallTime time) {
    const WallTime due = std::chrono::floor<std::chrono::hours>(time) + checkMinute;
    return due > time ? due : due + 1h;
}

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
            logf(checked.error().Text());
        } else if (!checked && !life.Ended()) {
            logf("{}; the controller keeps its last schedule", checked.error());
        }
        const auto now = life.Time().Now().Wall;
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
        logf("irrigation: would set a one-day rain delay");
    } else if (wanted) {
        TRY(schedule.SetRainDelay(context, 1));
        logf("irrigation: one-day rain delay set and read back");
    }
    return {};
}

}  // namespace tarnwel::irrigation
