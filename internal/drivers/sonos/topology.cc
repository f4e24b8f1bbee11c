/*
 * Keeps track of where each saved room is and who plays for it. The constructor starts from the
 * saved addresses with each room as its own coordinator, and Follow then brings in each topology
 * that was read. `saved` never changes and is read without the mutex, which guards the two maps.
 */
#include "internal/drivers/sonos/topology.h"

#include <algorithm>

namespace tarnwel::sonos {

Topology::Topology(const Account& account) : saved(account) {
    for (const auto& player : account.Players) {
        coordinators[player.ID] = player.ID;
        hosts[player.ID] = player.Host;
    }
}

bool Topology::HasRoomIn(const std::vector<Group>& groups) const {
    return std::ranges::any_of(groups, [&](const Group& group) {
        return std::ranges::any_of(group.Members,
                                   [&](const Member& member) { return saved.Lists(member.ID); });
    });
}

void Topology::Follow(const std::vector<Group>& groups) {
    const MutexLock lock(mutex);
    for (const auto& group : groups) {
        for (const auto& member : group.Members) {
            if (!member.Host.empty()) hosts[member.ID] = member.Host;
            // Only saved rooms get an entry, so the keys stay those of the constructor.
            if (coordinators.contains(member.ID)) coordinators[member.ID] = group.Coordinator;
        }
    }

    // Forget all others, so that a player that keeps naming new ones can't fill the memory.
    std::map<std::string, std::string> needed;
    // If A and B follow C, only the addresses of A, B and C are kept.
    for (const auto& [room, coordinator] : coordinators) {
        needed[room] = known(room);
        needed[coordinator] = known(coordinator);
    }
    hosts = std::move(needed);
}

Topology::Place Topology::RoomOf(const std::string& player) const {
    const MutexLock lock(mutex);
    return {player, known(player)};
}

Topology::Place Topology::CoordinatorOf(const std::string& player) const {
    const MutexLock lock(mutex);
    // Throws for a player that isn't a saved room.
    const auto& coordinator = coordinators.at(player);
    const auto host = known(coordinator);
    return host.empty() ? Place{player, known(player)} : Place{coordinator, host};
}

// The saved host comes first and isn't repeated. RoomOf takes the mutex itself, so it must not be
// held here.
std::vector<std::string> Topology::HostsToAsk() const {
    std::vector<std::string> all = {saved.Host};
    for (const auto& player : saved.Players) {
        auto host = RoomOf(player.ID).Host;
        if (!host.empty() && host != saved.Host) all.push_back(std::move(host));
    }
    return all;
}

std::string Topology::known(const std::string& player) const {
    const auto found = hosts.find(player);
    return found != hosts.end() ? found->second : "";
}

}  // namespace tarnwel::sonos
