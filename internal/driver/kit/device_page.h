#pragma once

#include <string>
#include <string_view>

#include "internal/cards/device.h"

// Shared parts of the devices' settings pages.
namespace tarnwel::driver {

// The owner's settings for a device. They take effect at the next start.
struct Choices {
    bool Hidden = false;
    bool SaveBattery = false;
};

// Adds the form "Show in Home" to the page and, if the device is hidden, a line that says so. With
// `batteryHelp`, which explains what that choice costs, the form also has "Save the battery".
void OfferChoices(cards::DevicePage& page, const Choices& now, std::string_view batteryHelp = "");
// Reads the submitted form.
Choices ChoicesOf(const json::Value& values);

cards::Fact BatteryFact(bool hasBattery);

}  // namespace tarnwel::driver
