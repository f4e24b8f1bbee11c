#include "internal/drivers/harmony/device.h"

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/reconnect.h"

namespace tarnwel::harmony {
namespace {

constexpr auto reconnectPause = std::chrono::seconds(15);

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
      logf(env.Logf) {}

void Device::Run(const Context& context, const driver::Report& report) {
    const auto failed = [&](const Error& why, Duration) {
        report(why);
        logf(Format("harmony: {}", why));
    };
    driver::Reconnect(context, {.First = reconnectPause, .Max = reconnectPause}, failed,
                      [&](Backoff&) { return serve(context, report); });
}

Error Device::serve(const Context& context, const driver::Report& report) {
    auto hub = saved;
    if (hub.RemoteID.empty() || hub.Domain.empty()) {
        TRY(hub, client.Provision(context));
    }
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

    auto why = session->KeepUp(context);
    accessory->SetReachable(false);
    session->Close();
    return why;
}

Result<void> Device::write(const std::string& activity, bool on) {
    MutexLock lock(mutex);
    if (!on && activity != current) return {};
    const auto session = open.lock();
    lock.Unlock();
    if (!session) return Error("harmony: the hub isn't connected");

    const std::string target = on ? activity : AllOff;
    TRY(session->Start(life, target));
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
