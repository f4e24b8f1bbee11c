#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"

namespace tarnwel::sonos {

// A room, by the player that stands for it.
struct Player {
    std::string ID;
    std::string Room;
    std::string Model;
    std::string Firmware;
    std::string Host;

    std::string Name() const { return Room.empty() ? "Sonos" : Room; }
    std::string DeviceKey() const { return "sonos:" + ID; }
};

// A household: the players that know each other.
struct Account {
    std::string ID;    // of the player by which it was first added
    std::string Host;  // by which it was last added; asked first for the topology
    std::vector<Player> Players;

    std::string Label() const;  // what people see
    bool Lists(const std::string& playerID) const;
};

void Describe(json::Fields& fields, Player& player);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"sonos"};

// Saves the household of the player at a typed address, and gives it as it was saved. See Merge.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view host);

// Puts a household that was just found, with the id of the player that was asked, among the saved.
// It replaces the one that lists that player, or else any of its players, and keeps that one's id
// and its other rooms: they may only be unplugged. All others lose its players, and go when they
// have none.
Account Merge(std::vector<Account>& saved, Account found);

// A player that several households list stays in the last of them.
std::vector<Account> OnePerPlayer(std::vector<Account> saved);

}  // namespace tarnwel::sonos
