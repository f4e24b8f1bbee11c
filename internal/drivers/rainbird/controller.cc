/*
 * Keeps a model of one controller in step with the device and carries out Home's starts and stops.
 * An operation takes a turn, refreshes the serial and state, decides under the mutex, and releases
 * the mutex while it talks to the controller. The turn orders whole conversations, while the mutex
 * guards just the fields, so Snapshot needn't wait for the network. Run's loop polls, ends zones
 * that Home no longer wants, starts queued runs, and looks for the controller elsewhere after
 * repeated failures.
 */
#include "internal/drivers/rainbird/controller.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/rainbird/schedule.h"
#include "internal/drivers/rainbird/tunnel.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

constexpr int failsUntilFault = 3;
// Indexed by failed polls minus one. Controller::Poll caps the count at failsUntilFault, so the
// third and later failures wait 60 s.
constexpr Duration pauseAfterFails[failsUntilFault] = {5s, 15s, 60s};
constexpr Duration busyPeriod = 10s;
constexpr Duration idlePeriod = 60s;
constexpr auto infoLifetime = 24h;
constexpr int64_t maxMinutes = 255;

// Takes a turn for each question, so that Home's commands needn't await the end of a long reading.
class questions final : public Link {
public:
    questions(Link& link, Turns& turns) : link(link), turns(turns) {}

    Result<Bytes> Sip(const Context& context, ByteView command) override {
        // The turn lasts until the reply is back. The caller must not hold one already, which is
        // why refreshInfo takes its own after the reading.
        TRY(const auto mine, turns.Take(context));
        return link.Sip(context, command);
    }
    std::string Address() const override { return link.Address(); }

private:
    Link& link;
    Turns& turns;
};

}  // namespace

Controller::Controller(Link& link, Clock& clock, Info saved)
    : link(link),
      clock(clock),
      infoFailures(clock, "rainbird: reading the controller",
                   [this](const std::string& line) { On.Logf(line); }),
      info(std::move(saved)) {}

Snapshot Controller::Snapshot() const {
    const MutexLock lock(mutex);
    rainbird::Snapshot now{.State = zones.Said(),
                           .Polled = zones.Polled(),
                           .Fault = fails == failsUntilFault,
                           .Ending = zones.ActiveIsUnwanted(),
                           .Awaited = zones.Awaited()};
    // The controller's own figure wins. 0 means unknown, and then the time left is our own count,
    // in whole seconds.
    auto& left = now.State.Remaining;
    if (left == 0) left = static_cast<int>(zones.Left(clock.Now().Mono) / 1s);
    return now;
}

Info Controller::CurrentInfo() const {
    const MutexLock lock(mutex);
    return info;
}

bool Controller::isBusy() const {
    const MutexLock lock(mutex);
    return !zones.Idle();
}

void Controller::changed() const {
    if (On.Changed) On.Changed();
}

// The controller's identity and state.

Result<void> Controller::refresh(const Client& client) {
    // The serial comes first, so that the state of another controller at this address never
    // reaches zones.
    TRY(const auto serial, client.ReadSerial());
    TRY(checkSerial(serial));
    TRY(const auto said, client.ReadState(CurrentInfo().Supports));
    const MutexLock lock(mutex);
    zones.Poll(said, clock.Now().Mono);
    fails = 0;
    return {};
}

Result<void> Controller::checkSerial(const std::string& serial) {
    const auto address = link.Address();
    MutexLock lock(mutex);
    const bool identified = info.Serial.empty() || serial == info.Serial;
    // Logs a stranger once: the same serial a second time is no news. Meeting the right controller
    // clears the note, so a later return of the stranger is logged again.
    const bool news = std::exchange(stranger, identified ? "" : serial) != serial;
    if (identified) return {};
    const Error other(Format("rainbird: {} is now serial {}, not {}; not using it", address, serial,
                             info.Serial));
    lock.Unlock();
    if (news) On.Logf(other.Text());
    return other;
}

void Controller::refreshInfo(const Context& context) {
    questions asked(link, turns);
    const auto read = Client(asked, context).ReadInfo();
    const auto mine = turns.Take(context);
    if (!mine) return;
    if (!read) return infoFailures.Failed(read.error());
    if (!checkSerial(read->Serial)) return;  // the polls fail from now on
    // Keeps the former info, as an empty zone list would make Start refuse every zone. infoReadAt
    // stays as it was too, so the reading is tried again after the next good poll.
    if (read->Zones.empty()) return infoFailures.Failed(Error("it reports no zones"));
    infoFailures.Well();
    {
        const MutexLock lock(mutex);
        info = *read;
        infoReadAt = clock.Now().Mono;
    }
    if (On.InfoRead) On.InfoRead(*read);
}

// Returns whether it is at another address now.
bool Controller::relocate(const Context& context) {
    const auto mine = turns.Take(context);
    if (!mine) return false;
    const auto old = link.Address();
    link.Relocate(context, CurrentInfo().Serial);
    if (link.Address() == old) return false;
    On.Logf("rainbird: controller moved to " + link.Address());
    return true;
}

// Polling.

void Controller::Run(const Context& context, const driver::Report& report) {
    // Makes the first wait end at once, so that the second poll directly follows the first.
    wake.Set();
    refreshInfo(context);
    bool moved = false;
    while (true) {
        const auto outcome = Poll(context);
        if (context.Ended()) return;
        if (report) report(outcome);

        MutexLock lock(mutex);
        const int failed = fails;
        const bool infoIsOld = !infoReadAt || clock.Now().Mono - *infoReadAt > infoLifetime;
        lock.Unlock();

        // Only the first of several moves in a row polls at once: the lookup may alternate between
        // two addresses.
        const bool movedBefore =
            std::exchange(moved, failed == failsUntilFault && relocate(context));
        // After a first move the wait is skipped. If the new address fails too and the search
        // moves again, movedBefore is true and the loop goes on to the 60 s pause.
        if (moved && !movedBefore) continue;
        if (outcome && infoIsOld) refreshInfo(context);
        const auto period = isBusy() ? busyPeriod : idlePeriod;
        // A failed count is from 1 to 3 here, so the index stays within the table. wake cuts the
        // pause short.
        if (!wake.WaitFor(context, failed > 0 ? pauseAfterFails[failed - 1] : period)) return;
    }
}

Result<void> Controller::Poll(const Context& context) {
    TRY(const auto mine, turns.Take(context));
    auto outcome = poll(Client(link, context));
    // A poll cut off by the end of our own context says nothing about the controller, so it isn't
    // counted.
    if (!outcome && !context.Ended()) {
        const MutexLock lock(mutex);
        fails = std::min(fails + 1, failsUntilFault);
    }
    changed();
    return outcome;
}

Result<void> Controller::poll(const Client& client) {
    // Only the refresh decides whether the poll fails. Ending comes before starting, so that the
    // next run is chosen from the state that the stop leaves.
    TRY(refresh(client));
    endUnwanted(client);
    startQueued(client);
    return {};
}

// If this fails, the next poll sees whether the zone still waters and tries again.
void Controller::endUnwanted(const Client& client) {
    MutexLock lock(mutex);
    if (!zones.ActiveIsUnwanted()) return;
    const int zone = zones.Active();
    lock.Unlock();
    if (const auto ended = endActive(client); !ended) {
        return On.Logf("rainbird: zone {}: {}", zone, ended.error());
    }
    wake.Set();
}

// A run that fails is dropped if it may have started anyway. Otherwise the next poll tries again.
void Controller::startQueued(const Client& client) {
    MutexLock lock(mutex);
    const auto next = zones.Next();
    lock.Unlock();
    if (!next) return;
    const auto started = runNow(client, *next);
    if (!started) On.Logf("rainbird: queued zone {}: {}", next->Zone, started.error());
    if (!started && MayRepeat(started.error())) return;
    lock.Lock();
    zones.Unqueue(next->Zone);
    wake.Set();
}

// Starting and stopping.

Result<void> Controller::Start(const Context& context, int zone, int64_t seconds) {
    const auto known = CurrentInfo().Zones;
    if (std::ranges::find(known, zone) == known.end()) {
        return Errorf("rainbird: no zone {}", zone);
    }
    // Rounds up to whole minutes: 61 s gives 2, and 20000 s is cut to 15300 s, which gives 255.
    // Zero or a negative time gives 1. Clamping first keeps the addition from overflowing.
    const auto minutes = (std::clamp<int64_t>(seconds, 1, maxMinutes * 60) + 59) / 60;
    TRY(const auto mine, turns.Take(context));
    const auto started =
        start(Client(link, context), {zone, static_cast<int>(minutes), clock.Now().Wall});
    changed();
    return started;
}

Result<void> Controller::start(const Client& client, Zones::Run wanted) {
    wake.Set();  // the poll waits for this turn's end
    TRY(refresh(client));
    MutexLock lock(mutex);
    const bool canStack = info.Supports.contains(sip::StackZone);
    const int active = zones.Active();
    const bool isStacked = zones.IsStacked(wanted.Zone);
    const bool idle = zones.Idle();
    const bool off = zones.WateringOff();
    // Withdraws an earlier stop, so that a zone still waiting on the controller's stack isn't
    // ended when it begins to water.
    zones.SetWanted(wanted.Zone, true);
    lock.Unlock();

    if (off) {
        On.Logf("rainbird: zone {} not started: watering is off at the controller", wanted.Zone);
        return ErrWateringOff;
    }
    // The run that waters or waits keeps its former length; the new one isn't sent.
    if (wanted.Zone == active || isStacked) {
        On.Logf("rainbird: zone {} is already {}; Home's start sent nothing", wanted.Zone,
                wanted.Zone == active ? "watering" : "waiting at the controller");
        return {};
    }
    // Stacking is preferred even when idle, since it puts the run after all others. Without it,
    // RunZone is sent only when nothing runs, because it would end the active zone.
    if (canStack) return stack(client, wanted);
    if (idle) return runNow(client, wanted);

    On.Logf("rainbird: Home queued zone {} for {} min behind zone {}", wanted.Zone, wanted.Minutes,
            active);
    lock.Lock();
    zones.Queue(wanted);
    return {};
}

Result<void> Controller::stack(const Client& client, Zones::Run wanted) {
    On.Logf("rainbird: Home started zone {} for {} min (stacked)", wanted.Zone, wanted.Minutes);
    TRY(client.StackZone(wanted.Zone, wanted.Minutes));
    const MutexLock lock(mutex);
    zones.Stacked(wanted, clock.Now().Mono);
    return {};
}

// Serves both a direct start and the queue. The caller makes sure that nothing else waters,
// because RunZone takes effect at once.
Result<void> Controller::runNow(const Client& client, Zones::Run wanted) {
    On.Logf("rainbird: Home started zone {} for {} min", wanted.Zone, wanted.Minutes);
    TRY(client.RunZone(wanted.Zone, wanted.Minutes));
    const MutexLock lock(mutex);
    zones.Started(wanted, clock.Now().Mono);
    return {};
}

Result<void> Controller::StopZone(const Context& context, int zone) {
    TRY(const auto mine, turns.Take(context));
    const auto stopped = stop(Client(link, context), zone);
    changed();
    return stopped;
}

Result<void> Controller::stop(const Client& client, int zone) {
    wake.Set();  // the poll waits for this turn's end
    Unqueue(zone);
    MutexLock lock(mutex);
    // The wish is recorded before the refresh. If that fails, endUnwanted can still stop the zone
    // at a later poll.
    zones.SetWanted(zone, false);
    lock.Unlock();

    TRY(refresh(client));
    lock.Lock();
    // Read after the refresh: the controller may have gone on to another zone, which an advance
    // would end instead.
    const bool isActive = zone == zones.Active();
    const bool isStacked = zones.IsStacked(zone);
    lock.Unlock();
    if (isStacked) {
        On.Logf("rainbird: zone {} waits at the controller; it will be stopped when it starts",
                zone);
    }
    return isActive ? endActive(client) : Result<void>();
}

void Controller::Unqueue(int zone) {
    MutexLock lock(mutex);
    const bool wasQueued = zones.Unqueue(zone);
    lock.Unlock();
    if (wasQueued) On.Logf("rainbird: Home took zone {} out of the queue", zone);
}

std::deque<Zones::Run> Controller::Queued() const {
    const MutexLock lock(mutex);
    return zones.Queued();
}

void Controller::Requeue(const Zones::Run& run) {
    const MutexLock lock(mutex);
    zones.Queue(run);
}

// Advancing ends only the active zone. A controller that can't advance stops all zones, stacked
// ones included.
Result<void> Controller::endActive(const Client& client) {
    MutexLock lock(mutex);
    const int zone = zones.Active();
    const bool advances = !cannotAdvance;
    lock.Unlock();
    On.Logf("rainbird: Home stopped zone {}", zone);
    const auto advanced = advances ? client.Advance() : Result<void>(ErrNak);
    // Any other error leaves open whether the zone ended. Stopping everything on such a doubt
    // could cost the stacked runs, so the error goes back to the caller.
    if (!advanced && !Is(advanced.error(), ErrNak)) return advanced;
    if (!advanced) TRY(client.Stop());

    lock.Lock();
    if (advanced) {
        zones.Advanced(clock.Now().Mono);
    } else {
        zones.Stopped(clock.Now().Mono);
        // Set only after Stop succeeded, and kept for the life of this object.
        cannotAdvance = true;
    }
    return {};
}

Result<void> Controller::Maintain(const Context& context, const Work& work) {
    TRY(const auto mine, turns.Take(context));
    const Client client(link, context);
    TRY(refresh(client));
    // Runs waiting in our queue or on the stack count as busy too, not just a zone that waters.
    if (isBusy()) return irrigation::ErrZoneBusy;
    TRY(CheckIdle(client));
    // Uses the link directly, since the turn is already held and lasts until work returns. work
    // must not keep the schedule, which ends with this call.
    Schedule schedule(link);
    return work(schedule);
}

}  // namespace tarnwel::rainbird
