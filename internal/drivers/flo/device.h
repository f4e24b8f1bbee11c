#pragma once

#include <string>

#include "homekit/hap/builder.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/poll.h"
#include "internal/driver/kit/wish.h"
#include "internal/drivers/flo/account.h"

namespace tarnwel::flo {

// A shutoff or a detector as an accessory. A write to the valve succeeds before the cloud gets it,
// and is sent even if the bridge stops meanwhile.
class Device {
public:
    // `client` must outlive it. An unknown `mode` makes the valve read-only.
    Device(const driver::Env& env, Client& client, SavedDevice device, std::string_view mode);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    void addShutoff(hap::Builder& builder, const std::string& name);
    void addDetector(hap::Builder& builder, const std::string& name);
    Result<void> poll(const Context& context);
    void show(const Info& info);
    Result<void> setValve(bool open);
    Result<void> relay(const Context& context, bool open);

    Client& client;
    const SavedDevice device;
    const Logf logf;
    const std::string_view mode;

    // Each kind of device publishes only some of these.
    driver::Hold active;
    const hap::CharacteristicPtr inUse = hap::InUse();
    const hap::CharacteristicPtr valveFault = hap::StatusFault();
    const hap::CharacteristicPtr leak = hap::LeakDetected();
    const hap::CharacteristicPtr leakFault = hap::StatusFault();
    const hap::CharacteristicPtr temperature = hap::CurrentTemperature();
    const hap::CharacteristicPtr temperatureFault = hap::StatusFault();
    const hap::CharacteristicPtr humidity = hap::CurrentHumidity();
    const hap::CharacteristicPtr humidityFault = hap::StatusFault();
    const hap::CharacteristicPtr batteryLevel = hap::BatteryLevel();
    const hap::CharacteristicPtr lowBattery = hap::StatusLowBattery();

    driver::FailureLog pings;

    driver::Poller poller;
    Timer firstCheck;  // for a valve that is moving
    Timer secondCheck;
    driver::HeldWish wishes;
};

}  // namespace tarnwel::flo
