#pragma once

#include <string>

#include "homekit/hap/makers.h"
#include "internal/driver/driver.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/enphase/account.h"

namespace tarnwel::enphase {

// The light level that shows this many watts. Home's lowest light level is 0.0001.
double Lux(double watts);

// A gateway as an accessory. Home has no power sensor, so each meter is a light sensor; other apps
// also show watts and kilowatt-hours. After Build only the loop calls it.
class Device {
public:
    Device(const driver::World& world, Account account);

    Result<hap::AccessoryPtr> Build(hap::IDSource& ids) const;
    void Run(const Context& context, const driver::Report& report);  // until the context ends

private:
    struct sensor {
        sensor(hap::TypeCode powerType, hap::TypeCode energyType);
        std::vector<hap::CharacteristicPtr> named(const std::string& name) const;
        void show(const Meter& meter) const;

        hap::CharacteristicPtr light;
        hap::CharacteristicPtr fault;
        hap::CharacteristicPtr power;
        hap::CharacteristicPtr energy;
    };

    Result<void> poll(const Context& context);

    const Account account;
    Client client;

    const sensor production;
    const sensor consumption;
    const hap::CharacteristicPtr producing = hap::ContactState();
};

}  // namespace tarnwel::enphase
