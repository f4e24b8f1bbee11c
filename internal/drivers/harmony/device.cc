#include "internal/drivers/harmony/device.h"

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/identity.h"
#include "internal/driver/kit/reconnect.h"

namespace tarnwel::harmony {
namespace {

using namespace std::chrono_literals;

constexpr Duration reconnectPause = 15s;
constexpr Duration writeTimeout = 10s;  // a phone waits no longer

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
    device->accessory->SetReachable(false);
    return device;
}

Device::Device(const driver::Env& env, const Account& account)
    : life(env.Ctx),
      client(env, account.Host),
      saved{.RemoteID = account.ID, .Domain = account.Domain},
      log(env.Ctx.Time(), "harmony", env.Logf) {}

void Device::Run(const Context& context, const driver::Report& report) {
    const auto failed = [&](const Error& why, Duration) {
        report(why);
        log.Failed(why);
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
        client.Connect(context, hub, [this](const std::string& activity) { set(activity); }));
    TRY(const auto running, session->Current(context));
    lock.Lock();
    if (changes == changesBefore) current = running;  // else a notification has overtaken it
    open = session;
    lock.Unlock();
    show();
    accessory->SetReachable(true);
    report({});
    log.Well();

    auto why = session->KeepUp(context);
    accessory->SetReachable(false);
    session->Close();
    return why;
}

// Asks the hub who it is. One that doesn't say so is taken for the saved one.
Result<Hub> Device::identify(const Context& context) const {
    const auto hub = client.Provision(context);
    if (hub) TRY(driver::CheckIdentity(saved.RemoteID, hub->RemoteID));
    return saved.RemoteID.empty() || saved.Domain.empty() ? hub : saved;
}

Result<void> Device::write(const std::string& activity, bool on) {
    // The writes before this one are done, so `current` tells what is to be changed.
    const Scope limited(life, writeTimeout);
    TRY(const auto mine, writing.Take(limited));
    MutexLock lock(mutex);
    if (!on && activity != current) return {};
    const auto session = open.lock();
    lock.Unlock();
    if (!session) return Error("harmony: the hub isn't connected");

    const std::string target = on ? activity : AllOff;
    TRY(session->Start(limited, target));
    set(target);
    return {};
}

void Device::set(const std::string& activity) {
    MutexLock lock(mutex);
    current = activity;
    changes++;
    lock.Unlock();
    show();
}

// With no lock held, since switches tell their watchers; so it looks again whether another thread
// has changed the activity meanwhile.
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
