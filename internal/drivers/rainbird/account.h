#pragma once

#include <functional>
#include <string>
#include <vector>

#include "internal/driver/kit/saved.h"
#include "internal/drivers/rainbird/tunnel.h"
#include "platform/net/neighbors.h"

namespace tarnwel::rainbird {

struct Account {
    std::string Serial;  // tells it from the others
    rainbird::Access Access;
    std::string MAC;  // by which it is found again at another address
    std::string Name;
    uint16_t Model = 0;
    std::vector<int> Zones;
    std::vector<int> Show;  // the zones for Home, ascending; none means all

    std::string Label() const { return Name.empty() ? "Sprinkler" : Name; }
    bool HasZone(int64_t zone) const;
    std::vector<int> ShownZones() const;  // in the controller's order
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"rainbird"};

// The record of a controller that has just been read.
Account AccountOf(const Info& info, const Access& access);

// Saves it with its hardware address, and gives it as it was saved. It replaces the record of the
// same serial, whose name and shown zones stay unless it has its own.
Result<Account> Add(const driver::World& world, Account account);

Result<void> UpdateAccount(const driver::World& world, const std::string& serial,
                           const std::function<void(Account&)>& change);

// The IPv4 address that the table has for a hardware address, or "". Of several, `current`.
std::string IPForMAC(const std::vector<net::Neighbor>& table, std::string_view mac,
                     const std::string& current);

}  // namespace tarnwel::rainbird
