#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/drivers/mqtt/account.h"
#include "internal/drivers/mqtt/client.h"

namespace tarnwel::mqtt {

// A thing as an accessory. It has no state but its characteristics, so any thread may call it.
class Device {
public:
    // Fails for a thing that doesn't pass its Check. `publisher` must outlive the device.
    static Result<std::unique_ptr<Device>> New(Publisher& publisher, const Thing& thing,
                                               const std::string& key, hap::IDSource& ids,
                                               const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    // Takes a message if it is on one of the thing's topics. A payload that makes no sense is ignored.
    void Message(std::string_view topic, std::string_view payload);
    // A sensor shows a fault from now until its next reading.
    void SetOffline();

private:
    struct kind;

    Device(Publisher& publisher, Thing described, Logf logf);
    Result<void> setBrightness(int64_t level);
    Result<void> publish(const std::string& topic, std::string_view payload);

    Publisher& publisher;
    const Thing thing;
    const kind& type;
    const Logf logf;

    const hap::CharacteristicPtr state;       // On, or the sensor's reading
    const hap::CharacteristicPtr brightness;  // only with a topic for it
    const hap::CharacteristicPtr fault;       // only of sensors
    hap::AccessoryPtr accessory;
};

// The things of one account, and the client that serves them.
class Broker {
public:
    // A thing that can't be made an accessory is logged and left out.
    Broker(const Account& account, hap::IDSource& ids, const Logf& logf);

    std::vector<hap::AccessoryPtr> Accessories() const;

    // Stays in touch with the broker until the context ends, and reports every success and failure.
    void Run(const Context& context, const OnState& report);

private:
    ClientOptions clientOptions(const Account& account, const Logf& logf);

    Client client;
    std::vector<std::unique_ptr<Device>> devices;
};

}  // namespace tarnwel::mqtt
