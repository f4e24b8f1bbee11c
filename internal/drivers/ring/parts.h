/*
 * Holds what accessories for Ring devices have in common: numbers for alarm and lock states, a
 * builder filled from a saved item, and a helper that adds a battery service to such a builder.
 */
#pragma once

#include <utility>

#include "homekit/hap/builder.h"
#include "internal/drivers/ring/account.h"

// Shared by the accessories of hub devices and of cloud devices.
namespace tarnwel::ring {

// HomeKit's numbers.
namespace security {
inline constexpr int Home = 0;
inline constexpr int Away = 1;
inline constexpr int Disarmed = 3;
// HomeKit has this value only for the current state; a target state can't be set to it.
inline constexpr int Triggered = 4;
}  // namespace security
namespace bolt {
inline constexpr int Unsecured = 0;
inline constexpr int Secured = 1;
inline constexpr int Jammed = 2;
inline constexpr int Unknown = 3;
}  // namespace bolt

inline hap::Builder NewBuilder(hap::IDSource& ids, const Item& item) {
    return {ids,
            item.Key(),
            {.Name = item.Name,
             .Manufacturer = "Ring",
             .Model = item.Model(),
             .Serial = item.ID,
             .Firmware = "1.0.0"}};
}

inline void AddBattery(hap::Builder& builder, hap::CharacteristicPtr level,
                       hap::CharacteristicPtr low) {
    // The charging state is set once here and stays, so callers pass only the level and the low
    // warning.
    constexpr int notChargeable = 2;
    const auto charging = hap::ChargingState();
    charging->Update(notChargeable);
    builder.Add("battery", hap::service::Battery, {std::move(level), charging, std::move(low)});
}

}  // namespace tarnwel::ring
