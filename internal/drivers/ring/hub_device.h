#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "base/log.h"
#include "internal/driver/kit/hold.h"
#include "internal/drivers/ring/hub/location.h"
#include "internal/drivers/ring/parts.h"

namespace tarnwel::ring {

// Connects a characteristic of a hub's device to the device's document.
struct Binding {
    hap::CharacteristicPtr Char;
    // Returns the value to show, or nothing to keep the last one.
    std::function<hap::Value(const LocDevice&)> Read;
    // Returns when the hub has answered. Only if Home can write, like the next one.
    std::function<Result<void>(const Context&, const hap::Value&)> Send;
    std::unique_ptr<driver::Hold> Held = nullptr;
};

// A device of an alarm's base station or a lighting bridge as an accessory. Any thread may call it.
class HubDevice {
public:
    // `location` must outlive the device. `life` ends writes that wait for the hub.
    static Result<std::unique_ptr<HubDevice>> New(const Item& item, Location& location,
                                                  hap::IDSource& ids, const Context& life,
                                                  const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    void Update();  // shows the location's latest document, and whether the device is there
    // A minute has passed. Returns whether its hub hasn't reported it on the current socket.
    bool Missed();

private:
    HubDevice(Item item, Location& location, std::vector<Binding> tied, const Context& life,
              Logf logf);
    Result<void> write(const Binding& to, const hap::Value& value);
    Result<void> carryOut(const Binding& to, const hap::Value& value, uint64_t written);
    bool shows(const Binding& binding, const hap::Value& value) const;

    const Item item;
    Location& location;
    const Context life;
    const Logf logf;
    hap::AccessoryPtr accessory;
    std::vector<Binding> bindings;

    Mutex updating;  // held while values are set, so that the newest document is set last
};

}  // namespace tarnwel::ring
