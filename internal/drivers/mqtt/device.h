#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/hold.h"
#include "internal/drivers/mqtt/account.h"
#include "internal/drivers/mqtt/client.h"

namespace tarnwel::mqtt {

// A thing as an accessory. What Home writes stands until the thing reports it; if it never does,
// its last report shows again. Any thread may call it.
class Device {
public:
    // Fails for a thing that doesn't pass its Check. `publisher` must outlive the device.
    static Result<std::unique_ptr<Device>> New(Clock& clock, Publisher& publisher,
                                               const Thing& thing, const std::string& key,
                                               hap::IDSource& ids, const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    // Takes a message if it is on one of the thing's topics. A payload that makes no sense is
    // ignored.
    void Message(std::string_view topic, std::string_view payload);
    // From now until its next report nothing is known of the thing: a sensor shows a fault.
    void SetOffline();

private:
    struct kind;

    Device(Clock& clock, Publisher& publisher, Thing described, Logf logf);
    void show(bool heard);
    Result<void> setBrightness(int64_t level);
    Result<void> publish(const std::string& topic, std::string_view payload);

    Publisher& publisher;
    const Thing thing;
    const kind& type;
    const Logf logf;

    driver::Hold state;                              // On, or the sensor's reading
    const std::unique_ptr<driver::Hold> brightness;  // only with a topic for it
    const hap::CharacteristicPtr fault;              // only of sensors
    hap::AccessoryPtr accessory;
};

// The things of one account, and the client that serves them.
class Broker {
public:
    // A thing that can't be made an accessory is logged and left out.
    Broker(Clock& clock, const Account& account, hap::IDSource& ids, const Logf& logf);

    std::vector<hap::AccessoryPtr> Accessories() const;

    // Stays in touch with the broker until the context ends, and reports every success and failure.
    void Run(const Context& context, const OnState& report);

private:
    ClientOptions clientOptions(const Account& account, const Logf& logf);

    Client client;
    std::vector<std::unique_ptr<Device>> devices;
};

}  // namespace tarnwel::mqtt
