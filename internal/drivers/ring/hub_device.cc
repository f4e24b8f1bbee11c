#include "internal/drivers/ring/hub_device.h"

#include <algorithm>
#include <utility>

#include "base/text.h"

namespace tarnwel::ring {

Result<std::unique_ptr<HubDevice>> HubDevice::New(const Item& item, Location& location,
                                                  hap::IDSource& ids, Clock& clock,
                                                  const Logf& logf) {
    auto builder = NewBuilder(ids, item);
    TRY(auto tied, AddHubServices(builder, item, location));
    std::unique_ptr<HubDevice> device(new HubDevice(item, location, std::move(tied), clock, logf));
    TRY(device->accessory, builder.Build());
    device->Update();
    return device;
}

HubDevice::HubDevice(Item item, Location& location, std::vector<Binding> tied, Clock& clock,
                     Logf logf)
    : item(std::move(item)),
      location(location),
      bindings(std::move(tied)),
      clock(clock),
      logf(std::move(logf)),
      holds(bindings.size()) {
    for (size_t i = 0; i < bindings.size(); i++) {
        if (!bindings[i].Send) continue;
        bindings[i].Char->OnWrite = [this, i](const hap::Value& value) { return write(i, value); };
    }
}

void HubDevice::Update() {
    const MutexLock lock(mutex);
    // What has no fault to show, such as a light or a lock, doesn't respond.
    const bool showsFault = !std::ranges::all_of(bindings, &Binding::NeedsDocument);
    accessory->SetReachable(showsFault || location.Reported(item.ID));

    const auto document = location.Device(item.ID);
    const auto now = clock.Now().Mono;
    for (size_t i = 0; i < bindings.size(); i++) {
        if (!document && bindings[i].NeedsDocument) continue;
        auto& characteristic = *bindings[i].Char;
        auto value = document ? bindings[i].Read(*document) : bindings[i].Read({});
        // A hold compares kinds too, and a valve's "open" is written as 1, not as true.
        if (!value.IsNothing()) value = hap::Normalize(characteristic.Format, value);
        if (!holds[i].Over(value, now) && !value.IsNothing()) characteristic.SetValue(value);
    }
    awaitHolds();
}

// Should the hub never report a written value, Home goes back to what it did report.
void HubDevice::awaitHolds() {
    std::optional<MonoTime> first;
    for (const auto& hold : holds) {
        if (const auto end = hold.End()) first = std::min(*end, first.value_or(*end));
    }
    if (first) holdEnded.SetAt(*first);
}

Result<void> HubDevice::write(size_t index, const hap::Value& value) {
    if (!location.Reported(item.ID)) return hap::Fail(hap::Status::Unreachable);
    const auto& binding = bindings[index];

    // Held before it is sent, since the hub's report may come before Send returns.
    MutexLock lock(mutex);
    const auto earlier = holds[index];
    if (binding.Held) holds[index] = Hold(value, clock.Now().Mono);
    lock.Unlock();

    const auto sent = binding.Send(value);

    lock.Lock();
    if (!sent) holds[index] = earlier;
    awaitHolds();
    lock.Unlock();

    if (sent) return {};
    const auto& who = item.Kind == "security-panel" ? item.ID : item.Name;
    logf(Format("ring {}: {}", who, sent.error()));
    return hap::Fail(hap::Status::Unreachable);
}

}  // namespace tarnwel::ring
