#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/context.h"
#include "internal/driver/kit/saved.h"

namespace tarnwel::denon {

// An input that Home offers.
struct Input {
    std::string Code;  // the receiver's code for it
    std::string Name;
};

struct Account {
    std::string ID;  // the digits of the first known MAC, or random ones
    std::string Host;
    std::string Name;
    std::string Brand;
    std::string Model;
    std::string MAC;
    std::vector<Input> Inputs;  // written by hand, in place of the usual ones

    std::string BrandOrDenon() const { return Brand.empty() ? "Denon" : Brand; }
    std::string Label() const;  // for people
    std::string DeviceKey() const { return "denon:" + ID; }
};

void Describe(json::Fields& fields, Input& input);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"denon"};

// Saves the receiver that answers at a typed address, and returns the saved record. A receiver that
// was saved before keeps its ID, its inputs and, unless a new one is given, its name.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name);

}  // namespace tarnwel::denon
