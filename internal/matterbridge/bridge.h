#pragma once

#include <functional>
#include <memory>

#include "base/log.h"
#include "base/wait.h"
#include "base/worker.h"
#include "internal/matterbridge/source.h"
#include "internal/matterbridge/time_limits.h"
#include "matter/dm/node.h"

namespace tarnwel::matterbridge {

class link;

// The Matter mirror: shows the HomeKit accessories of chosen drivers as bridged Matter devices too.
// Each sensor, switch, light, valve, lock and thermostat is one endpoint. It keeps both sides in
// step (link.h says how). Without changes it does no work.
class Bridge {
public:
    using AddEndpoint = std::function<Result<void>(dm::Endpoint endpoint)>;
    using NewGroups =
        std::function<std::shared_ptr<dm::Cluster>(std::function<bool()> identifying)>;

    // Assigns endpoint numbers to the devices, and saves new ones in `folder`. `clock` must outlive
    // the node that gets the endpoints.
    static Result<std::unique_ptr<Bridge>> New(const std::string& folder, const Config& config,
                                               const std::vector<Source>& sources, Clock& clock,
                                               const Logf& logf);
    // Refuses new commands and waits until the accepted ones are written: after that it calls no
    // driver. The endpoints stay, with their last values.
    ~Bridge();

    // Adds the endpoints under `parent` and keeps them in step. After a failure, the endpoints
    // added so far stay. Call it once, before the node answers: a controller that finds a device
    // missing forgets it.
    Result<void> Add(const AddEndpoint& add, uint16_t parent, const NewGroups& groups);

    // Returns when each device has been heard since the start, or is away.
    void AwaitDevices(const Context& context);
    size_t Len() const { return links.size(); }
    // Returns when the drivers of virtual devices have saved what Matter changed so far.
    void Flush();
    // Waits until all changes so far, on either side, show on both.
    void Sync();

private:
    Bridge(const std::string& folder, Clock& clock, const Logf& logf);
    void copyChanges();

    const Context root;
    Signal changed;
    timeLimits limits;
    std::vector<std::unique_ptr<link>> links;  // by endpoint
    std::optional<Worker> copier;
};

}  // namespace tarnwel::matterbridge
