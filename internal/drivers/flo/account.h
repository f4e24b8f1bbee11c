#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"
#include "internal/driver/kit/saved.h"
#include "internal/drivers/flo/client.h"

namespace tarnwel::flo {

// What Home may do with a shutoff's valve.
namespace valve {
inline constexpr std::string_view Control = "control";
inline constexpr std::string_view CloseOnly = "close-only";
inline constexpr std::string_view ReadOnly = "read-only";
}  // namespace valve

Result<std::string_view> ValveMode(std::string_view text);  // empty is Control

// A saved device.
struct SavedDevice {
    std::string ID;
    std::string Location;
    std::string MAC;
    std::string Name;
    std::string Type;
    std::string Model;
    std::string Serial;
    std::string Firmware;
    bool Temperature = false;  // it has reported a temperature

    flo::Kind Kind() const { return KindFor(Type); }
    std::string Label() const { return Name.empty() ? ID : Name; }
    std::string Product() const {
        return Kind() == Kind::Shutoff ? "Smart Water Shutoff" : "Water Detector";
    }
};

struct Account : Login {
    std::string Valve;  // the chosen mode, or ""
    std::vector<SavedDevice> Devices;

    std::string Key() const { return LowerCase(Email); }
    std::string Mode() const { return Valve.empty() ? std::string(valve::CloseOnly) : Valve; }
};

void Describe(json::Fields& fields, SavedDevice& device);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"flo"};

// Signs in and saves the account with its devices. It replaces the account with that email, but
// keeps its valve mode if `mode` is empty, and its devices that can't be read now. Before that,
// `found` gets a line for each device; the line begins with "skipped" if the device can't be read
// or used.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view email,
                     const std::string& password, std::string_view mode,
                     const std::function<void(const std::string&)>& found);

}  // namespace tarnwel::flo
