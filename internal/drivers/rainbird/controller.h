#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <set>

#include "base/turns.h"
#include "base/wait.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/poll.h"
#include "internal/drivers/rainbird/client.h"
#include "internal/drivers/rainbird/irrigation/runner.h"
#include "internal/drivers/rainbird/zones.h"

namespace tarnwel::rainbird {

inline constexpr ErrorKind ErrWateringOff{"rainbird: watering is off at the controller"};

struct Snapshot {
    rainbird::State State;  // as last polled; Remaining may be our own count
    bool Polled = false;
    bool Fault = false;     // it doesn't answer
    bool Ending = false;    // Home has stopped the zone that waters
    std::set<int> Awaited;  // zones that Home has started and that don't water yet

    bool WateringOff() const { return Polled && !State.IrrigationOn; }
};

// The live model of one controller: its last reported state, and the requests since then.
//
// Polls, starts, stops and schedule work run one at a time, so none changes the state while another
// decides. Each first reads the controller's serial and state: between two polls another controller
// can take over the address, and the controller's own program can start or go on to its next zone.
//
// Any thread may call it.
class Controller final : public irrigation::Target {
public:
    // All but Logf are optional. Set them before any call.
    struct Callbacks {
        tarnwel::Logf Logf;
        std::function<void()> Changed;              // the snapshot may differ; called during a turn
        std::function<void(const Info&)> InfoRead;  // called during a turn, too
    } On;

    // `link` and `clock` must outlive it. `saved` is used until the controller has been read.
    Controller(Link& link, Clock& clock, Info saved);

    void Run(const Context& context, const driver::Report& report);  // polls until the context ends
    Result<void> Poll(const Context& context);

    // While another zone waters, the run waits: on the controller's stack if it has one, else in
    // our queue.
    Result<void> Start(const Context& context, int zone, int64_t seconds);
    // If this fails, or the zone waits on the controller's stack, the next poll that sees it water
    // stops it.
    Result<void> StopZone(const Context& context, int zone);
    // Takes the zone out of our queue at once, while StopZone may wait for its turn.
    void Unqueue(int zone);
    // Our queue, and a run in it from before a restart.
    std::deque<Zones::Run> Queued() const;
    void Requeue(const Zones::Run& run);
    Result<void> Maintain(const Context& context, const Work& work) override;

    rainbird::Snapshot Snapshot() const;
    Info CurrentInfo() const;

private:
    // These need the turn.
    Result<void> refresh(const Client& client);
    Result<void> checkSerial(const std::string& serial);
    Result<void> poll(const Client& client);
    Result<void> start(const Client& client, Zones::Run wanted);
    Result<void> stack(const Client& client, Zones::Run wanted);
    Result<void> runNow(const Client& client, Zones::Run wanted);
    Result<void> stop(const Client& client, int zone);
    Result<void> endActive(const Client& client);
    void endUnwanted(const Client& client);
    void startQueued(const Client& client);

    void refreshInfo(const Context& context);
    bool relocate(const Context& context);
    void changed() const;
    bool isBusy() const;

    Link& link;
    Clock& clock;
    Turns turns;
    Signal wake;
    driver::FailureLog infoFailures;  // for Run's thread

    mutable Mutex mutex;
    Info info GUARDED_BY(mutex);
    std::optional<MonoTime> infoReadAt GUARDED_BY(mutex);
    std::string stranger GUARDED_BY(mutex);  // serial of another controller at this address
    Zones zones GUARDED_BY(mutex);
    int fails GUARDED_BY(mutex) = 0;  // failed polls in a row, at most failsUntilFault
    bool cannotAdvance GUARDED_BY(mutex) = false;
};

}  // namespace tarnwel::rainbird
