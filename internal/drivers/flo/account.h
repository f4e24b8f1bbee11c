#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/flo/client.h"

namespace tarnwel::flo {

// What Home may do to a shutoff's valve.
namespace valve {
inline constexpr std::string_view Control = "control";
inline constexpr std::string_view CloseOnly = "close-only";
inline constexpr std::string_view ReadOnly = "read-only";
}  // namespace valve

Result<std::string_view> ValveMode(std::string_view text);  // no text is Control

// A device as it is saved.
struct SavedDevice {
    std::string ID;
    std::string Location;
    std::string MAC;
    std::string Name;
    std::string Type;
    std::string Model;
    std::string Serial;
    std::string Firmware;
    bool Temperature = false;  // it had a reading

    flo::Kind Kind() const { return KindFor(Type); }
    std::string Label() const { return Name.empty() ? ID : Name; }
    std::string Product() const {
        return Kind() == Kind::Shutoff ? "Smart Water Shutoff" : "Water Detector";
    }
};

struct Account : Login {
    std::string Valve;  // as it was chosen, if it was
    std::vector<SavedDevice> Devices;

    std::string Mode() const { return Valve.empty() ? std::string(valve::CloseOnly) : Valve; }
};

void Describe(json::Fields& fields, SavedDevice& device);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"flo"};

// Signs in and saves the account with its devices, in place of one of that email. From that one
// come the valve mode, if `mode` is empty, and the devices that can't be read just now. `found`
// gets a line for each device before that; those that were not read, or are of no use, begin with
// "skipped".
Result<Account> Link(const Context& context, const driver::World& world, std::string_view email,
                     const std::string& password, std::string_view mode,
                     const std::function<void(const std::string&)>& found);

Login SavedLogin(const driver::World& world, const std::string& email);  // empty when there is none
Result<void> SaveSession(const driver::World& world, const std::string& email,
                         const Session& session);

}  // namespace tarnwel::flo
