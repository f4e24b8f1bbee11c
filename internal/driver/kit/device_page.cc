/*
 * Builds the form for the owner's choices about a device and reads it back when it is submitted.
 * OfferChoices and ChoicesOf meet in the two keys, which must stay the same in both.
 */
#include "internal/driver/kit/device_page.h"

namespace tarnwel::driver {
namespace {

constexpr const char* showKey = "show";
constexpr const char* saveBatteryKey = "save_battery";

}  // namespace

void OfferChoices(cards::DevicePage& page, const Choices& now, std::string_view batteryHelp) {
    // Replaces a form and values that the page already had, so add other fields after this call.
    auto& fields = page.Form.emplace(cards::Form()).Fields;
    page.Values = json::Value::Object();

    fields.push_back({
        .Key = showKey,
        .Label = "Show in Home",
        .Help = "Turned off, it leaves Home at the next restart, with its room and the automations "
                "that use it. Turned back on, Home shows it as a new accessory.",
        .Kind = cards::Kind::Bool,
        .On = true,
    });
    if (now.Hidden) {
        page.Facts.push_back({"In Home", "no"});
        page.Values.Set(showKey, false);
    }

    if (batteryHelp.empty()) return;
    fields.push_back({.Key = saveBatteryKey,
                      .Label = "Save the battery",
                      .Help = std::string(batteryHelp),
                      .Kind = cards::Kind::Bool});
    if (now.SaveBattery) page.Values.Set(saveBatteryKey, true);
}

Choices ChoicesOf(const json::Value& values) {
    // Only an explicit false hides the device, not just the absence of true.
    return {.Hidden = values[showKey] == json::Value(false),
            .SaveBattery = values[saveBatteryKey].Truth()};
}

cards::Fact BatteryFact(bool hasBattery) {
    return {"Battery", hasBattery ? "yes" : "no, it's wired"};
}

}  // namespace tarnwel::driver
