#pragma once

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/unifiprotect/client.h"

namespace tarnwel::unifiprotect {

// A saved camera.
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
    std::string Console;  // its name for itself
    std::vector<Device> Cameras;

    std::string Label() const { return Console.empty() ? Address : Console; }
};

void Describe(json::Fields& fields, Device& device);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"unifiprotect"};

// Signs in with the typed data, and with the pin that is saved for this address, if any. Then saves
// the console with its own cameras (see Merge): it also lists others that it has seen. Before that,
// `found` gets a line for each camera.
Result<Account> Link(const Context& context, const driver::World& world, const Access& typed,
                     const std::function<void(const std::string&)>& found = {});

// Adds a console that was just read at the end of the saved ones. It replaces all that have its
// address or one of its cameras, and takes over their other cameras. Returns it.
Account& Merge(std::vector<Account>& saved, Account found);

// A camera of several consoles stays only with the last of them.
std::vector<Account> OnePerCamera(std::vector<Account> saved);

}  // namespace tarnwel::unifiprotect
