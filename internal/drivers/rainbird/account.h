#pragma once

#include <functional>
#include <string>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/rainbird/tunnel.h"

namespace tarnwel::rainbird {

struct Account {
    // Identifies the controller. One that reports only zeros has its hardware address after them:
    // "0000000000000000-cc:7b:5c:00:00:01".
    std::string Serial;
    rainbird::Access Access;
    std::string Name;
    uint16_t Model = 0;
    std::vector<int> Zones;
    std::vector<int> Show;  // zones shown in Home, ascending; empty means all

    std::string Label() const { return Name.empty() ? "Sprinkler" : Name; }
    std::string ReportedSerial() const { return Serial.substr(0, Serial.find('-')); }
    bool IsSame(const Account& other) const;  // whether both describe the same controller
    bool HasZone(int64_t zone) const;
    std::vector<int> ShownZones() const;  // in the controller's order
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"rainbird"};

// The record of a controller that has just been read.
Account AccountOf(const Info& info, const Access& access);

// Saves the account and returns the saved record. It replaces the record of the same controller,
// but an empty name or list of zones keeps its saved value.
Result<Account> Add(const driver::World& world, Account account);

Result<void> UpdateAccount(const driver::World& world, const std::string& serial,
                           const std::function<void(Account&)>& change);

}  // namespace tarnwel::rainbird
