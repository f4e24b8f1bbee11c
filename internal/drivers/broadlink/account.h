#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/broadlink/client.h"

// The saved blasters, and how the subcommand and the card change them. Changes take effect at the
// next start.
namespace tarnwel::broadlink {

// A switch in Home, with the codes it sends. Without an Off code it is a button.
struct Code {
    std::string Name;
    std::string On;
    std::string Off;
};

// A blaster with its codes.
struct Config {
    std::string MAC;  // its identity
    std::string IP;
    uint16_t Type = 0;
    std::string Name;
    bool Sensors = false;  // whether Home shows them
    std::vector<Code> Codes;

    std::string NameOr(const std::string& other) const { return Name.empty() ? other : Name; }
    std::string Label() const { return "Broadlink " + NameOr(IP); }
};

void Describe(json::Fields& fields, Code& code);
void Describe(json::Fields& fields, Config& config);

inline constexpr driver::SavedList<Config> Accounts{"broadlink"};

// Accepts hexadecimal digits or base64.
Result<Bytes> ParseCode(std::string_view text);

// Creates connections to blasters. It is one of World's Shared objects, where tests put their own.
struct Network {
    std::function<Exchange(const std::string& ip)> Dial = UDP;
};

Result<Client> NewClient(const driver::World& world, const Config& config);  // sends nothing yet

// Saves the blaster at this address if it accepts commands, and returns the saved record. One that
// is already saved keeps its codes and, unless new ones are given, its name and the setting for its
// sensors.
Result<Config> Link(const Context& context, const driver::World& world, std::string_view name,
                    std::string_view ip, std::optional<bool> sensors);

// The saved blaster with this name or either address; with an empty `selector`, the only one.
Result<Config> Pick(const driver::World& world, std::string_view selector);

// A saved code of the same name, in any letter case, takes the non-empty halves of the new one.
Result<void> SaveCode(const driver::World& world, const std::string& mac, const Code& code);

}  // namespace tarnwel::broadlink
