#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/unifiprotect/client.h"

namespace tarnwel::unifiprotect {

// A camera as it is saved.
struct Device {
    std::string ID;
    std::string Name;
    std::string Mac;
    std::string Model;
    std::string Firmware;
    bool Doorbell = false;

    std::string Label() const { return Name.empty() ? ID : Name; }
    std::string Kind() const { return Doorbell ? "Doorbell" : "Camera"; }
    std::string Key() const { return "unifiprotect:" + ID; }
};

// A console.
struct Account : Access {
    std::string Console;  // its own name
    std::vector<Device> Cameras;

    std::string Label() const { return Console.empty() ? Address : Console; }
};

void Describe(json::Fields& fields, Device& device);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"unifiprotect"};

// Signs in as was typed, under the pin that this address may have already, and saves the console
// with its cameras (see Merge). `found` gets a line for each camera before that.
Result<Account> Link(const Context& context, const driver::World& world, const Access& typed,
                     const std::function<void(const std::string&)>& found = {});

// What is saved for the console at this address; empty when that is none.
Access SavedAccess(const driver::World& world, const std::string& address);

// Puts a console that was just read at the end of the saved, in place of all that have its address
// or one of its cameras. It takes over their other cameras.
Account Merge(std::vector<Account>& saved, Account found);

// A camera that several consoles list stays with the last of them.
std::vector<Account> OnePerCamera(std::vector<Account> saved);

}  // namespace tarnwel::unifiprotect
