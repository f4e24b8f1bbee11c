/*
 * Shows a gateway's readings as a HomeKit accessory. The constructor creates the characteristics,
 * Build hands the same pointers to the accessory, and Run then polls every 60 seconds, so that
 * poll's SetValue calls reach what Build published. Each poll checks the gateway's identity, reads
 * it and sets the light, power and energy values, or returns the error to the poller.
 */
#include "internal/drivers/enphase/device.h"

#include <algorithm>
#include <cmath>

#include "base/text.h"
#include "homekit/hap/builder.h"

namespace tarnwel::enphase {
namespace {

constexpr auto pollPeriod = std::chrono::seconds(60);
constexpr double minLux = 0.0001;
constexpr double maxLux = 100'000;

constexpr hap::TypeCode producedWatts = "6F1B3C2A-9D4E-4B7A-8C55-2E0D7A41B910";
constexpr hap::TypeCode producedEnergy = "6F1B3C2A-9D4E-4B7A-8C55-2E0D7A41B911";
// The Eve app reads these two.
constexpr hap::TypeCode consumedWatts = "E863F10D-079E-48FF-8F27-9C2605A29F52";
constexpr hap::TypeCode consumedEnergy = "E863F10C-079E-48FF-8F27-9C2605A29F52";

constexpr hap::NumberMaker currentLight{.Type = hap::characteristic::AmbientLightLevel,
                                        .Format = hap::ValueFormat::Float,
                                        .Unit = hap::unit::Lux,
                                        .Range = {.Min = minLux, .Max = maxLux},
                                        .Initial = minLux};

hap::CharacteristicPtr amount(hap::TypeCode type) {
    return hap::NumberMaker{.Type = type, .Format = hap::ValueFormat::Float, .Range = {.Min = 0}}();
}

}  // namespace

double Lux(double watts) {
    // NaN is caught first, because clamp would pass it on. 3214.4 W gives 3214 lux, 0 W gives
    // 0.0001 and 250,000 W gives 100,000.
    return std::isnan(watts) ? minLux : std::clamp(std::round(watts), minLux, maxLux);
}

Device::sensor::sensor(hap::TypeCode powerType, hap::TypeCode energyType)
    : light(currentLight()),
      fault(hap::StatusFault()),
      power(amount(powerType)),
      energy(amount(energyType)) {}

std::vector<hap::CharacteristicPtr> Device::sensor::named(const std::string& name) const {
    return {hap::Name(name), light, fault, power, energy};
}

void Device::sensor::show(const Meter& meter) const {
    light->SetValue(Lux(meter.Watts));
    power->SetValue(std::max(meter.Watts, 0.0));
    // 0 also stands for a lifetime that wasn't told, so the last energy value stays then. 12,345
    // Wh are shown as 12.345 kWh.
    if (meter.LifetimeWh > 0) energy->SetValue(meter.LifetimeWh / 1000);
}

// account is declared before client, which is built from it; saved has been moved from by then.
Device::Device(const driver::World& world, Account saved)
    : account(std::move(saved)),
      client(world, {world, Accounts, account, &Account::Serial}),
      production(producedWatts, producedEnergy),
      consumption(consumedWatts, consumedEnergy) {}

Result<hap::AccessoryPtr> Device::Build(hap::IDSource& ids) const {
    const auto name = account.Name.empty() ? "Solar" : account.Name;
    hap::Builder builder(
        ids, account.DeviceKey(),
        {.Name = name, .Manufacturer = "Enphase", .Model = "IQ Gateway", .Serial = account.Serial});
    builder.AddPrimary("production", hap::service::LightSensor,
                       production.named(name + " Production"));
    if (account.Consumption) {
        builder.Add("consumption", hap::service::LightSensor,
                    consumption.named(name + " Consumption"));
    }
    builder.Add("producing", hap::service::ContactSensor,
                {hap::Name(name + " Producing"), producing, hap::StatusFault()});
    return builder.Build();
}

void Device::Run(const Context& context, const driver::Report& report) {
    driver::Poller(context.Time(), pollPeriod).Run(context, report, [this](const Context& life) {
        return poll(life);
    });
}

Result<void> Device::poll(const Context& context) {
    const auto read = [&]() -> Result<Reading> {
        TRY(client.Identify(context));
        return client.Read(context);
    };
    auto reading = read();
    // A second read happens only if the gateway was added again meanwhile, perhaps with another
    // address or login.
    if (!reading && client.WasAddedAgain()) reading = read();
    // Comes before TRY, so that a stop is returned as the context's cause and not as a gateway
    // failure.
    if (context.Ended()) return context.Cause();
    TRY(reading);
    production.show(reading->Production);
    if (reading->Consumption) consumption.show(*reading->Consumption);
    // Without a consumption reading the last values stay, and only the fault tells of it.
    consumption.fault->SetValue(reading->Consumption ? 0 : 1);
    // 1 means an open contact: at 10 W it's still closed, at 11 W open.
    producing->SetValue(reading->Producing() ? 1 : 0);
    return {};
}

}  // namespace tarnwel::enphase
