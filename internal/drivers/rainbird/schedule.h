#pragma once

#include "internal/drivers/rainbird/client.h"
#include "internal/drivers/rainbird/irrigation/target.h"

namespace tarnwel::rainbird {

// Program A, the clock and the rain delay of a controller. It changes only the one model that this
// was tried on, and only a schedule that holds nothing but program A for the zones 1 and 2.
//
// Nobody else may give the controller commands meanwhile: see Controller::Maintain.
class Schedule final : public irrigation::Schedule {
public:
    explicit Schedule(Link& link) : link(link) {}

    // A write that fails is undone, which takes up to 45 s beyond the end of the context.
    Result<void> Configure(const Context& context, const irrigation::Program& program,
                           const std::string& backup, bool apply, const Logf& logf) override;
    Result<int> RainDelay(const Context& context) override;
    Result<void> SetRainDelay(const Context& context, int days) override;
    Result<void> SyncClock(const Context& context, WallTime time, const zone::Zone& zone,
                           bool apply, const Logf& logf) override;

private:
    Link& link;
};

// Fails with ErrZoneBusy when the controller says that a zone is active.
Result<void> CheckIdle(const Client& client);

}  // namespace tarnwel::rainbird
