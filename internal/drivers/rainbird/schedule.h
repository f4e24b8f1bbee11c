#pragma once

#include "internal/drivers/rainbird/client.h"
#include "internal/drivers/rainbird/irrigation/runner.h"

namespace tarnwel::rainbird {

// Program A, the clock and the rain delay of a controller. It only changes the ESP-TM2, the one
// model it was tested on, and only a schedule that holds nothing but program A for zones 1 and 2.
//
// Nothing else may send commands to the controller meanwhile; see Controller::Maintain.
class Schedule final : public irrigation::Schedule {
public:
    explicit Schedule(Link& link) : link(link) {}

    // Undoes a failed write. That can take up to 45 s after the context has ended.
    Result<void> Configure(const Context& context, const irrigation::Program& program,
                           const std::string& backup, bool apply, const Logf& logf) override;
    Result<int> RainDelay(const Context& context) override;
    Result<void> SetRainDelay(const Context& context, int days) override;
    Result<void> SyncClock(const Context& context, WallTime time, const zone::Zone& zone,
                           bool apply, const Logf& logf) override;

private:
    Link& link;
};

// Fails with ErrZoneBusy if the controller reports an active zone.
Result<void> CheckIdle(const Client& client);

}  // namespace tarnwel::rainbird
