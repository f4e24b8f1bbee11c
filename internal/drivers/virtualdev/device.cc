#include "internal/drivers/virtualdev/device.h"

#include <algorithm>

#include "base/text.h"

namespace tarnwel::virtualdev {
namespace {

using namespace std::chrono_literals;

// If the delay ran out while the program was down, it lasts this long again, so that the home is
// connected and sees the switch turn off.
constexpr auto minRestoredDelay = 1min;

}  // namespace

Result<std::unique_ptr<Device>> Device::New(const Context& context, const Account& account,
                                            Persistence persistence, hap::IDSource& ids,
                                            const Logf& logf) {
    TRY(account.Validate());
    std::unique_ptr<Device> device(new Device(context, account, std::move(persistence), logf));

    const auto key = "virtual:" + account.ID;
    hap::Builder builder(ids, key,
                         {.Name = account.Name,
                          .Manufacturer = "Tarnwel",
                          .Model = "Tarnwel Virtual " + account.Kind,
                          .Serial = key,
                          .Firmware = "1.0"});
    builder.AddPrimary(account.Kind, device->inUse ? hap::service::Outlet : hap::service::Switch,
                       {hap::Name(account.Name), device->power, device->inUse});
    auto built = builder.Build();
    if (!built) return Error("virtual: invalid accessory ID or IID block", built.error());
    device->accessory = *std::move(built);
    device->accessory->IsVirtual = true;
    device->restore();
    return device;
}

Device::Device(const Context& context, const Account& account, Persistence persistence, Logf logf)
    : context(context),
      autoOff(std::chrono::seconds(account.Seconds)),
      persistence(std::move(persistence)),
      power(hap::On()),
      inUse(account.Kind == Outlet ? hap::OutletInUse() : nullptr),
      saver(
          context.Time(), "virtual: " + account.Name, [this] { return saveOff(); },
          std::move(logf)),
      expiry(context, "virtual", [this](const Context&) { expire(); }) {
    power->OnWrite = [this](const hap::Value& on) { return write(on.TruthOr()); };
}

void Device::restore() {
    const State& saved = persistence.Restore;
    const bool delayed = autoOff > 0s;
    // Without its end, a delay can't carry on.
    const bool on = saved.On && (!delayed || saved.OffAt);

    const MutexLock lock(mutex);
    publish(on);  // even if it is off: else the bridge would restore its own last value
    if (!on || !delayed) return;
    const auto now = context.Time().Now().Wall;
    arm(std::min(autoOff, std::max(*saved.OffAt, now + minRestoredDelay) - now));
}

Result<void> Device::write(bool on) {
    const MutexLock lock(mutex);
    if (context.Ended()) return hap::Fail(hap::Status::Unreachable);

    const bool delayed = on && autoOff > 0s;
    State state{.On = on};
    if (delayed) state.OffAt = floor<std::chrono::seconds>(context.Time().Now().Wall + autoOff);
    const auto saved = persistence.Save(state);
    if (!saved) return Wrap("virtual: persist state", saved.error());
    offAt.reset();
    expiry.Cancel();
    publish(on);
    if (delayed) arm(autoOff);
    return {};
}

void Device::expire() {
    const MutexLock lock(mutex);
    // A write may have come between the timer and the lock.
    if (context.Ended() || !offAt || context.Time().Now().Mono < *offAt) return;

    // The home relies on the delay, so the device turns off even if the disk fails.
    offAt.reset();
    publish(false);
    saver.Save();
}

Result<void> Device::saveOff() {
    const MutexLock lock(mutex);
    if (power->Value().TruthOr()) return {};  // turned on again, which is saved
    return persistence.Save({});
}

void Device::publish(bool on) {
    power->SetValue(on);
    if (inUse) inUse->SetValue(on);
}

void Device::arm(Duration delay) {
    offAt = context.Time().Now().Mono + delay;
    expiry.Set(delay);
}

}  // namespace tarnwel::virtualdev
