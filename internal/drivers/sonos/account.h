#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"

namespace tarnwel::sonos {

// A room, represented by one of its players.
struct Player {
    std::string ID;
    std::string Room;
    std::string Model;
    std::string Firmware;
    std::string Host;

    std::string Name() const { return Room.empty() ? "Sonos" : Room; }
    std::string DeviceKey() const { return "sonos:" + ID; }
};

// A household: players that belong together.
struct Account {
    std::string ID;    // from the player that was added first
    std::string Host;  // the address typed last; asked first for the topology
    std::vector<Player> Players;

    std::string Label() const;  // for people
    bool Lists(const std::string& playerID) const;
};

void Describe(json::Fields& fields, Player& player);
void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"sonos"};

// Saves the household of the player at a typed address, and returns the saved record. See Merge.
Result<Account> Link(const Context& context, const driver::World& world, std::string_view host);

// Adds a household to the saved ones. It has the id of the player that was asked. It replaces the
// saved household that has this player, or else any of its players, and keeps that one's id and
// other rooms, which may only be unplugged. Its players are removed from all other households, and
// those that are then empty are removed.
Account Merge(std::vector<Account>& saved, Account found);

// A player in several households stays only in the last of them.
std::vector<Account> OnePerPlayer(std::vector<Account> saved);

}  // namespace tarnwel::sonos
