#pragma once

#include <map>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "internal/drivers/sonos/account.h"
#include "internal/drivers/sonos/document.h"

namespace tarnwel::sonos {

// Where the saved rooms of a household answer, and who coordinates each. Any thread may call it.
class Topology {
public:
    explicit Topology(const Account& account);

    // A player that the groups don't name keeps its address and its coordinator.
    void Follow(const std::vector<Group>& groups);

    struct Place {
        std::string Player;  // its id
        std::string Host;    // may be empty
    };
    Place RoomOf(const std::string& player) const;
    // The room's own place while the address of its coordinator is unknown.
    Place CoordinatorOf(const std::string& player) const;
    std::vector<std::string> HostsToAsk() const;  // for the groups

private:
    std::string known(const std::string& player) const REQUIRES(mutex);

    const Account saved;

    mutable Mutex mutex;
    std::map<std::string, std::string> coordinators GUARDED_BY(mutex);  // of the saved rooms
    std::map<std::string, std::string> hosts GUARDED_BY(mutex);         // of both kinds of player
};

}  // namespace tarnwel::sonos
