#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/log.h"
#include "homekit/hap/builder.h"
#include "internal/driver/kit/hold.h"
#include "internal/drivers/mqtt/account.h"
#include "internal/drivers/mqtt/client.h"

namespace tarnwel::mqtt {

// A thing as an accessory. A value that Home writes stands until the thing reports it; if it never
// does, its last report shows again. Any thread may call it.
class Device {
public:
    // Fails if the thing doesn't pass its Check. `publisher` must outlive the device.
    static Result<std::unique_ptr<Device>> New(Clock& clock, Publisher& publisher,
                                               const Thing& thing, const std::string& key,
                                               hap::IDSource& ids, const Logf& logf);

    const hap::AccessoryPtr& Accessory() const { return accessory; }

    // Handles a message if it is on one of the thing's topics. Ignores a malformed payload.
    void Message(std::string_view topic, std::string_view payload);
    // The broker is there or not. A thing that takes commands is there with it, whether or not it
    // has reported its state; a sensor, once it reports. Until then its last reading stands: a shut
    // window may say nothing for days.
    void SetConnected(bool connected);

private:
    struct kind;

    Device(Clock& clock, Publisher& publisher, Thing described, Logf logf);
    Result<void> setBrightness(int64_t level);
    Result<void> publish(const std::string& topic, std::string_view payload);

    Publisher& publisher;
    const Thing thing;
    const kind& type;
    const Logf logf;

    driver::Hold state;                              // whether it is on, or the sensor's reading
    const std::unique_ptr<driver::Hold> brightness;  // only if it has a topic
    hap::AccessoryPtr accessory;
};

}  // namespace tarnwel::mqtt
