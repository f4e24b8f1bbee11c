#pragma once

#include <optional>
#include <string>

#include "homekit/hap/builder.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/poll.h"
#include "internal/driver/kit/wish.h"
#include "internal/drivers/flo/account.h"

namespace tarnwel::flo {

// A shutoff or a detector as an accessory. A write to the valve succeeds before the cloud has heard
// of it, and is sent even when the bridge stops meanwhile.
class Device {
public:
    // `client` must outlive it. A `mode` that is none makes the valve read-only.
    Device(const driver::Env& env, Client& client, SavedDevice device, std::string_view mode);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids);
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    struct command {
        bool open;
        uint64_t number;
    };

    void addShutoff(hap::Builder& builder, const std::string& name);
    void addDetector(hap::Builder& builder, const std::string& name);
    Result<void> poll(const Context& context);
    Result<void> setValve(bool open);
    void relay(const Context& context, const command& sent);
    void update();
    void show(const Info& info) REQUIRES(showing);

    Client& client;
    const SavedDevice device;
    const Logf logf;
    const std::string_view mode;

    // Each kind of device publishes only some of them.
    const hap::CharacteristicPtr active = hap::Active();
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

    Mutex showing;  // so that an older state is never shown after a newer; taken before `mutex`
    Mutex mutex;
    std::optional<Info> latest GUARDED_BY(mutex);
    int missed GUARDED_BY(mutex) = 0;  // polls in a row
    // The numbers of two commands for the valve: the last that Home gave, and the last that is through.
    uint64_t given GUARDED_BY(mutex) = 0;
    uint64_t done GUARDED_BY(mutex) = 0;

    driver::Poller poller;
    Timer firstCheck;  // of a valve that is moving
    Timer secondCheck;
    driver::Restore restore;
    driver::LatestWish<command> wish;
};

}  // namespace tarnwel::flo
