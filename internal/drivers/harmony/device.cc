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

Device::Device(const driver::Env& env, Account saved)
    : life(env.Ctx),
      account(std::move(saved)),
      client(env, account.Host),
      activity(env.Ctx.Time(), hap::NewChar("", hap::ValueFormat::String, hap::Permissions(), {}),
               startTime, {}, [this] { show(); }) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) {
    hap::Builder builder(ids, account.DeviceKey(),
                         {.Name = account.Label(),
                          .Manufacturer = "Logitech",
                          .Model = "Harmony Hub",
                          .Serial = account.ID,
                          .Firmware = "1.0.0"});
    builder.Reserve("info");
    for (const auto& one : account.Activities) {
        const auto& id = one.ID;
        if (id.empty() || id == AllOff || switches.contains(id)) continue;

        const auto on = switches[id] = hap::On();
        on->OnWrite = [this, id](const hap::Value& to, const hap::Session& writer) {
            return write(id, to.TruthOr(), writer);
        };
        const auto name = one.Label.empty() ? "Activity " + id : one.Label;
        builder.Add("activity:" + id, hap::service::Switch, {hap::Name(name), on});
    }
    return builder.Build();
}

void Device::Run(const Context& context, const driver::Report& report) {
    const auto failed = [&](const Error& why) { report(Error(why.Text(), why, health::ErrLost)); };
    driver::Reconnect(context, {.First = reconnectPause, .Max = reconnectPause}, failed,
                      [&](Backoff&) { return serve(context, report); });
}

Error Device::serve(const Context& context, const driver::Report& report) {
    TRY(const auto hub, identify(context));
    activity.Ask();
    TRY(const std::shared_ptr<Session> session,
        client.Connect(context, hub, [this](const std::string& id) { hear(id); }));
    TRY(const auto running, session->Current(context));
    activity.Answer(running);
    MutexLock lock(mutex);
    open = session;
    lock.Unlock();
    report({});

    auto why = session->KeepUp(context);
    session->Close();
    return why;
}

// Asks the hub for its identity. A hub that doesn't report one counts as the saved one.
Result<Hub> Device::identify(const Context& context) const {
    const auto hub = client.Provision(context);
    if (hub) TRY(driver::CheckIdentity(account.ID, hub->RemoteID));
    if (account.ID.empty() || account.Domain.empty()) return hub;
    return Hub{.RemoteID = account.ID, .Domain = account.Domain};
}

Result<void> Device::write(const std::string& id, bool on, const hap::Session& writer) {
    const auto startsToo = [&](const auto& other) {
        return writer.AlsoWrites(*other.second) == hap::Value(true);
    };
    if (!on && std::ranges::any_of(switches, startsToo)) {
        show();  // only a start that succeeds ends this activity
        return {};
    }

    // The writes before this one are done, so the current activity is up to date.
    TRY(const auto mine, writing.Take(Scope(life, writeTimeout)));
    MutexLock lock(mutex);
    const auto session = open.lock();
    const auto current = activity.Char->Value();  // nothing before the hub's first answer
    const bool mayRun = current.IsNothing() || current == hap::Value(id) || id == unanswered;
    lock.Unlock();
    if (!on && !mayRun) return {};
    if (!session) return Error("harmony: the hub isn't connected");
    const std::string wanted(on ? id : AllOff);
    return activity.Send(wanted, [&] { return start(*session, wanted); });
}

Result<void> Device::start(Session& session, const std::string& id) {
    auto outcome = session.Start(Scope(life, writeTimeout), id);
    const MutexLock lock(mutex);
    if (outcome) {
        unanswered.clear();
    } else if (id != AllOff && Is(outcome.error(), ErrTimeout)) {
        unanswered = id;
    }
    return outcome;
}

void Device::hear(const std::string& id) {
    MutexLock lock(mutex);
    unanswered.clear();
    lock.Unlock();
    activity.Report(id);
}

void Device::show() {
    const MutexLock lock(showing);
    const auto current = activity.Char->Value();
    for (const auto& [id, on] : switches) on->SetValue(current == hap::Value(id));
}

}  // namespace tarnwel::harmony
