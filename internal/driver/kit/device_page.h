#pragma once

#include <string>
#include <string_view>

#include "internal/cards/device.h"

// What the settings pages of an account's devices have in common.
namespace tarnwel::driver {

// What the owner has decided about a device. It counts from the next start.
struct Choices {
    bool Hidden = false;
    bool SaveBattery = false;
};

// Ends a page with the form "Show in Home" and, of a hidden device, the fact that it is. With a
// `batteryHelp`, which says what the choice costs, the form also offers "Save the battery".
void OfferChoices(cards::DevicePage& page, const Choices& now, std::string_view batteryHelp = "");
// What that form was saved with.
Choices ChoicesOf(const json::Value& values);

cards::Fact BatteryFact(bool hasBattery);

}  // namespace tarnwel::driver
