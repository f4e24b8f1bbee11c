#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/log.h"
#include "base/wait.h"
#include "base/worker.h"
#include "internal/matterbridge/config.h"
#include "internal/matterbridge/source.h"
#include "internal/matterbridge/valve_times.h"
#include "matter/dm/node.h"

namespace tarnwel::matterbridge {

// The Matter mirror: shows the HomeKit accessories of chosen drivers as bridged Matter devices too,
// one endpoint for each sensor, switch, light, valve, lock and thermostat, and keeps both sides in
// step (link.h says how). While nothing changes, nothing runs.
class Bridge {
public:
    using AddEndpoint = std::function<Result<void>(dm::Endpoint endpoint)>;
    using NewGroups =
        std::function<std::shared_ptr<dm::Cluster>(std::function<bool()> identifying)>;

    // Gives the devices their endpoint numbers, and saves new ones in `folder`. `clock` must
    // outlive the node that gets the endpoints.
    static Result<std::unique_ptr<Bridge>> New(const std::string& folder, const Config& config,
                                               const std::vector<Source>& sources, Clock& clock,
                                               Logf logf);
    // Refuses further commands and waits until the accepted ones are written: after that no driver
    // is called any more. The endpoints stay, with their last values.
    ~Bridge();

    // Adds the endpoints under `parent` and keeps them in step from then on; after a failure, those
    // added before it. To be called once, before the node answers: a controller that finds a device
    // missing forgets it.
    Result<void> Add(const AddEndpoint& add, uint16_t parent, const NewGroups& groups);

    size_t Len() const;
    // Waits until what has happened so far, on either side, shows on both.
    void Sync();

private:
    struct entry;

    Bridge(const std::string& folder, Clock& clock, const Logf& logf);
    void copyChanges();

    const Context root;
    Signal changed;
    valveTimes times;
    std::vector<entry> entries;  // by endpoint
    std::optional<Worker> copier;
};

}  // namespace tarnwel::matterbridge
