#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/log.h"
#include "internal/driver/kit/hold.h"
#include "internal/drivers/ring/hub/location.h"
#include "internal/drivers/ring/parts.h"

namespace tarnwel::ring {

// A characteristic of a hub's device, and how it is tied to the device's document.
struct Binding {
    hap::CharacteristicPtr Char;
    // What it shows; nothing leaves it as it is.
    std::function<hap::Value(const LocDevice&)> Read;
    std::function<Result<void>(const hap::Value&)> Send;  // only where Home can write
    bool NeedsDocument = true;  // else it is read from an empty one until the hub has reported
};

// Adds the services of the item's kind, in the order that gives them their ids. The functions use
// `location`. Fails for a kind that no hub's device has.
Result<std::vector<Binding>> AddHubServices(hap::Builder& builder, const Item& item,
                                            Location& location);

// A device of an alarm's base station or a lighting bridge as an accessory. Any thread may call it.
class HubDevice {
public:
    // `location` and `clock` must outlive the device.
    static Result<std::unique_ptr<HubDevice>> New(const Item& item, Location& location,
                                                  hap::IDSource& ids, Clock& clock,
                                                  const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    void Update();  // shows what the location knows now

private:
    HubDevice(Item item, Location& location, std::vector<Binding> tied, Clock& clock, Logf logf);
    Result<void> write(size_t index, const hap::Value& value);

    const Item item;
    Location& location;
    const std::vector<Binding> bindings;
    const Logf logf;
    hap::AccessoryPtr accessory;
    std::vector<std::unique_ptr<driver::Hold>> holds;  // by binding; none where Home can't write

    Mutex updating;  // held while values are shown, so that the newest document is the last
};

}  // namespace tarnwel::ring
