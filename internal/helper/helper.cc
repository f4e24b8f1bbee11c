/*
 * Joins the kinds of accessories into one helper and drives them. New checks the configuration,
 * then the constructor makes the shared core, the kinds that work on it and the bridge above them.
 * Add puts the bridge and then the kinds on the node, and Run ticks them all once a second while
 * one of them needs it. State, Snapshot and Idle read under the core's mutex, and the remaining
 * calls go straight to the kind concerned.
 */
#include "internal/helper/helper.h"

#include <chrono>
#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/helper/bridge.h"
#include "internal/helper/core.h"
#include "internal/helper/kinds.h"

namespace tarnwel::helper {

namespace {

Result<void> check(const Config& config) {
    // CheckMore starts at Numbers, so the counts before it are checked here.
    for (const auto count : {&Counts::Timers, &Counts::Alerts, &Counts::Dates}) {
        const auto& option = countOption::Of(count);
        if (!option.Allows(config.Counts.*count)) {
            return Errorf("helper: at most {} of each accessory", option.Max);
        }
    }
    if (const auto more = config.Counts.CheckMore(); !more) return Wrap("helper", more.error());
    if (config.UniqueID.size() > 16) return Error("helper: UniqueID is up to 16 bytes");
    return {};
}

// The caller holds the mutex.
bool needsTicks(const kinds& all) {
    for (const kind* each : all.All) {
        each->Held();
        if (each->NeedsTicks()) return true;
    }
    // Values is asked on its own, just as Tick ticks it apart from the list.
    return all.Values.NeedsTicks();
}

}  // namespace

Result<std::unique_ptr<Helper>> Helper::New(Config config, helper::State saved, Clock& clock,
                                            crypto::Random& random) {
    TRY(check(config));
    // The constructor is private, so std::make_unique can't call it.
    return std::unique_ptr<Helper>(new Helper(std::move(config), std::move(saved), clock, random));
}

Helper::Helper(Config config, helper::State saved, Clock& clock, crypto::Random& random)
    : shared(std::make_unique<core>(std::move(config), std::move(saved), clock, random)),
      all(std::make_unique<kinds>(*shared)),
      whole(std::make_shared<bridge>(*shared, all->All)) {}

// Countdowns in the clusters can go on after the helper is gone, so they must lose their way to it
// while the core still exists.
Helper::~Helper() { shared->self.TakeBack(); }

Result<void> Helper::Add(const std::function<Result<void>(dm::Endpoint)>& add) {
    // One moment for all kinds, so that they start from the same time.
    const auto start = shared->clock.Now();
    // The bridge comes first because the accessories' endpoints name it as their parent.
    TRY(bridge::Add(add, whole));
    for (kind* each : all->All) TRY(each->Add(add, start));
    return {};
}

void Helper::Run(const Context& context) {
    constexpr Duration beat = std::chrono::seconds(1);
    const Clock& clock = shared->clock;
    // If a slow tick ends 3.3 s after the first one, the rest is 0.3 s. The sleep then takes 0.7
    // s, and the next tick comes at 4 s.
    const MonoTime first = clock.Now().Mono;
    // The times are counted from the first tick, so that they don't drift. Missed ticks are
    // skipped.
    do {
        Tick(clock.Now());
        // Taken after Tick, which locks the mutex itself through its change, and released before
        // the sleep, so other threads can get in between ticks.
        const MutexLock lock(shared->mutex);
        // While nothing needs ticks, this waits for a change or for the context to end.
        shared->changed.Wait(context, shared->mutex, [&] { return needsTicks(*all); });
    } while (Sleep(context, beat - (clock.Now().Mono - first) % beat));
    // How long something was on today is only saved now and then.
    change last(*shared);
    if (shared->config.Counts.Sensors > 0) last.Save();
}

bool Helper::Idle() const {
    const MutexLock lock(shared->mutex);
    return !needsTicks(*all);
}

void Helper::Tick(const Moment& now) {
    // One change spans the whole tick, so no other thread sees some kinds ticked and others not.
    change after(*shared);
    after.SaveFirst();  // otherwise a power cut could end a timer twice
    for (kind* each : all->All) {
        each->Held();
        if (each->Count() > 0) each->Tick(now, after);
    }
    all->Values.Held();
    all->Values.Tick(now, after);
}

helper::State Helper::State() const {
    const MutexLock lock(shared->mutex);
    return shared->state;
}

helper::Snapshot Helper::Snapshot() const {
    helper::Snapshot snapshot;
    snapshot.Counts = shared->config.Counts;
    // The copy of the state and what the kinds show come from under the same lock, so they fit
    // together.
    const MutexLock lock(shared->mutex);
    snapshot.State = shared->state;
    const auto now = shared->clock.Now();
    for (kind* each : all->All) {
        each->Held();
        each->Show(snapshot, now);
    }
    return snapshot;
}

std::vector<std::string> Helper::Manifest() const { return whole->Manifest(); }

Result<void> Helper::Cancel(int timer) { return all->Timers.Cancel(timer); }

std::optional<int> Helper::CallHook(std::string_view token) { return all->Hooks.Call(token); }

void Helper::SetHomeValues(HomeValue value) { all->Values.SetHome(std::move(value)); }

void Helper::RunWeather(const Context& context, http::Client& client) {
    all->Weather.Run(context, client);
}

}  // namespace tarnwel::helper
