#include "internal/drivers/harmony/device.h"

#include <algorithm>
#include <utility>

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/reconnect.h"

namespace tarnwel::harmony {
namespace {

using namespace std::chrono_literals;

constexpr Duration reconnectPause = 15s;
constexpr Duration writeTimeout = 10s;  // a phone waits no longer
constexpr Duration startTime = 20s;     // an activity may turn on several devices

}  // namespace

Result<std::unique_ptr<Device>> Device::New(const driver::Env& env, const Account& account) {
    std::unique_ptr<Device> device(new Device(env, account));
    hap::Builder builder(env.IDs, account.DeviceKey(),
                         {.Name = account.Label(),
                          .Manufacturer = "Logitech",
                          .Model = "Harmony Hub",
                          .Serial = account.ID,
                          .Firmware = "1.0.0"});
    builder.Reserve("info");
    for (const auto& activity : account.Activities) {
        const auto& id = activity.ID;
        if (id.empty() || id == AllOff || device->switches.contains(id)) continue;

        const auto on = device->switches[id] = hap::On();
        on->OnWrite = [self = device.get(), id](const hap::Value& to) {
            return self->write(id, to.TruthOr());
        };
        const auto name = activity.Label.empty() ? "Activity " + id : activity.Label;
        builder.Add("activity:" + id, hap::service::Switch, {hap::Name(name), on});
    }
    TRY(device->accessory, builder.Build());
    return device;
}

Device::Device(const driver::Env& env, const Account& account)
    : life(env.Ctx),
      client(env, account.Host),
      saved{.RemoteID = account.ID, .Domain = account.Domain},
      patienceOver(env.Ctx.Time(), [this] { giveUpWaiting(); }) {}

void Device::Run(const Context& context, const driver::Report& report) {
    const auto failed = [&](const Error& why, Duration) {
        report(Error(why.Text(), health::ErrLost));
    };
    driver::Reconnect(context, {.First = reconnectPause, .Max = reconnectPause}, failed,
                      [&](Backoff&) { return serve(context, report); });
}

Error Device::serve(const Context& context, const driver::Report& report) {
    TRY(const auto hub, identify(context));
    MutexLock lock(mutex);
    const auto changesBefore = changes;
    lock.Unlock();

    TRY(const std::shared_ptr<Session> session,
        client.Connect(context, hub, [this](const std::string& activity) { hear(activity); }));
    TRY(const auto running, session->Current(context));
    lock.Lock();
    const bool isOvertaken = changes != changesBefore;  // by a notification
    open = session;
    lock.Unlock();
    if (!isOvertaken) hear(running);
    report({});

    auto why = session->KeepUp(context);
    session->Close();
    return why;
}

// Asks the hub for its identity. A hub that doesn't report one counts as the saved one.
Result<Hub> Device::identify(const Context& context) const {
    const auto hub = client.Provision(context);
    if (hub) TRY(driver::CheckIdentity(saved.RemoteID, hub->RemoteID));
    return saved.RemoteID.empty() || saved.Domain.empty() ? hub : saved;
}

Result<void> Device::write(const std::string& activity, bool on) {
    // The writes before this one are done, so `current` is up to date.
    const Scope limited(life, writeTimeout);
    TRY(const auto mine, writing.Take(limited));
    MutexLock lock(mutex);
    if (!on && activity != current && activity != unanswered) return {};
    const auto session = open.lock();
    lock.Unlock();
    if (!session) return Error("harmony: the hub isn't connected");

    const std::string target = on ? activity : AllOff;
    const auto outcome = session->Start(limited, target);
    if (outcome) {
        started(target);
    } else if (Is(outcome.error(), ErrTimeout)) {
        lock.Lock();
        unanswered = target;
    }
    return outcome;
}

void Device::started(const std::string& activity) {
    MutexLock lock(mutex);
    const bool isReported = awaited.empty() && activity == current;
    if (!isReported) awaited.push_back(activity);
    reported.reset();
    unanswered.clear();
    current = activity;
    changes++;
    lock.Unlock();
    patienceOver.Set(startTime);
    show();
}

void Device::hear(const std::string& activity) {
    MutexLock lock(mutex);
    unanswered.clear();
    changes++;
    const auto reached = std::ranges::find(awaited, activity);
    if (reached != awaited.end()) awaited.erase(awaited.begin(), reached + 1);
    if (!awaited.empty()) {
        reported = activity;
        return;
    }
    reported.reset();
    current = activity;
    lock.Unlock();
    show();
}

void Device::giveUpWaiting() {
    MutexLock lock(mutex);
    awaited.clear();
    if (reported) current = *std::exchange(reported, std::nullopt);
    lock.Unlock();
    show();
}

// SetValue runs without the lock, since switches call their watchers. So the loop checks whether
// another thread has changed the activity meanwhile.
void Device::show() {
    MutexLock lock(mutex);
    std::string shown;
    do {
        shown = current;
        lock.Unlock();
        for (const auto& [activity, on] : switches) on->SetValue(activity == shown);
        lock.Lock();
    } while (shown != current);
}

}  // namespace tarnwel::harmony
