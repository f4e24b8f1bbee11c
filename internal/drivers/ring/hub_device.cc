#include "internal/drivers/ring/hub_device.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::ring {
namespace {

constexpr auto commandTimeout = std::chrono::seconds(10);

}  // namespace

Result<std::unique_ptr<HubDevice>> HubDevice::New(const Item& item, Location& location,
                                                  hap::IDSource& ids, const Context& life,
                                                  const Logf& logf) {
    auto builder = NewBuilder(ids, item);
    TRY(auto tied, AddHubServices(builder, item, location));
    std::unique_ptr<HubDevice> device(new HubDevice(item, location, std::move(tied), life, logf));
    TRY(device->accessory, builder.Build());
    device->accessory->Await();
    return device;
}

HubDevice::HubDevice(Item item, Location& location, std::vector<Binding> tied, const Context& life,
                     Logf logf)
    : item(std::move(item)),
      location(location),
      bindings(std::move(tied)),
      life(life),
      logf(std::move(logf)),
      holds(bindings.size()) {
    for (size_t i = 0; i < bindings.size(); i++) {
        if (!bindings[i].Send) continue;
        holds[i] = std::make_unique<driver::Hold>(life.Time(), bindings[i].Char);
        bindings[i].Char->OnWrite = [this, i](const hap::Value& value) { return write(i, value); };
    }
}

void HubDevice::Update() {
    const MutexLock lock(updating);
    if (!location.Connected()) {
        accessory->Lost();
        return;
    }
    if (!location.Reported(item.ID)) return;
    const auto document = location.Device(item.ID);
    for (size_t i = 0; i < bindings.size(); i++) {
        const auto value = bindings[i].Read(*document);
        if (value.IsNothing()) continue;
        holds[i] ? holds[i]->Report(value) : bindings[i].Char->SetValue(value);
    }
    accessory->Answered();
}

Result<void> HubDevice::write(size_t index, const hap::Value& value) {
    if (!location.Reported(item.ID)) return hap::Fail(hap::Status::Unreachable);
    const auto written = holds[index]->Write(value);
    const auto sent = carryOut(index, value, written);
    if (sent) {
        Update();  // the document may have had this value before
        return {};
    }
    holds[index]->Fail(written);
    const auto& who = item.Kind == "security-panel" ? item.ID : item.Name;
    logf("ring {}: {}", who, sent.error());
    return hap::Fail(hap::Status::Unreachable);
}

// If the socket ends before the hub has answered, the command goes over the next one, unless the hub
// has carried it out or Home has written something newer.
Result<void> HubDevice::carryOut(size_t index, const hap::Value& value, uint64_t written) {
    const auto& binding = bindings[index];
    const Scope patience(life, commandTimeout, Error("no answer from the hub"));
    for (;;) {
        auto sent = binding.Send(patience, value);
        if (sent || !Is(sent.error(), ErrNotConnected)) return sent;
        TRY(location.AwaitReport(patience, item.ID));
        const auto format = binding.Char->Format;
        const auto now = binding.Read(*location.Device(item.ID));
        if (!now.IsNothing() && hap::Normalize(format, now) == hap::Normalize(format, value)) {
            return {};
        }
        if (!holds[index]->IsLatest(written)) return Error("a newer write came before an answer");
    }
}

}  // namespace tarnwel::ring
