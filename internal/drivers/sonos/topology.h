#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "internal/drivers/sonos/account.h"
#include "internal/drivers/sonos/client.h"

namespace tarnwel::sonos {

// The addresses and the coordinators of a household's saved rooms. Any thread may call it.
class Topology {
public:
    explicit Topology(const Account& account);

    bool HasRoomIn(const std::vector<Group>& groups) const;
    // A player that is missing in the groups keeps its address and its coordinator.
    void Follow(const std::vector<Group>& groups);

    struct Place {
        std::string Player;  // its id
        std::string Host;    // may be empty
    };
    Place RoomOf(const std::string& player) const;
    // The coordinator, or the room itself while the coordinator's address is unknown.
    Place CoordinatorOf(const std::string& player) const;
    std::vector<std::string> HostsToAsk() const;  // for the topology

private:
    std::string known(const std::string& player) const REQUIRES(mutex);

    const Account saved;

    mutable Mutex mutex;
    std::map<std::string, std::string> coordinators GUARDED_BY(mutex);  // by saved room
    std::map<std::string, std::string> hosts GUARDED_BY(mutex);         // of rooms and coordinators
};

}  // namespace tarnwel::sonos
