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
      logf(std::move(logf)),
      holds(bindings.size()) {
    for (size_t i = 0; i < bindings.size(); i++) {
        if (!bindings[i].Send) continue;
        holds[i] = std::make_unique<driver::Hold>(clock, bindings[i].Char);
        bindings[i].Char->OnWrite = [this, i](const hap::Value& value) { return write(i, value); };
    }
}

void HubDevice::Update() {
    const MutexLock lock(updating);
    // A device without a fault characteristic, such as a light or a lock, becomes unreachable
    // instead.
    const bool showsFault = !std::ranges::all_of(bindings, &Binding::NeedsDocument);
    accessory->SetReachable(showsFault || location.Reported(item.ID));

    const auto document = location.Device(item.ID);
    for (size_t i = 0; i < bindings.size(); i++) {
        if (!document && bindings[i].NeedsDocument) continue;
        const auto value = document ? bindings[i].Read(*document) : bindings[i].Read({});
        if (value.IsNothing()) continue;
        holds[i] ? holds[i]->Report(value) : bindings[i].Char->SetValue(value);
    }
}

Result<void> HubDevice::write(size_t index, const hap::Value& value) {
    if (!location.Reported(item.ID)) return hap::Fail(hap::Status::Unreachable);
    const auto written = holds[index]->Write(value);
    const auto sent = bindings[index].Send(value);
    if (sent) return {};
    holds[index]->Fail(written);
    const auto& who = item.Kind == "security-panel" ? item.ID : item.Name;
    logf("ring {}: {}", who, sent.error());
    return hap::Fail(hap::Status::Unreachable);
}

}  // namespace tarnwel::ring
