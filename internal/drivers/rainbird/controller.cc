#include "internal/drivers/rainbird/controller.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/rainbird/schedule.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

constexpr int failsUntilFault = 3;
constexpr Duration pauseAfterFails[failsUntilFault] = {5s, 15s, 60s};
constexpr Duration busyPeriod = 10s;
constexpr Duration idlePeriod = 60s;
constexpr auto infoLifetime = 24h;
constexpr int64_t maxMinutes = 255;

}  // namespace

Controller::Controller(Link& link, Clock& clock, Info saved)
    : link(link), clock(clock), info(std::move(saved)) {}

Snapshot Controller::Snapshot() const {
    const MutexLock lock(mutex);
    rainbird::Snapshot now{
        .State = state, .Polled = polled, .Fault = fails == failsUntilFault, .Queued = stacked};
    for (const auto& waiting : queue) now.Queued.insert(waiting.zone);
    for (const int zone : unwanted) now.Queued.erase(zone);
    now.Queued.erase(state.ActiveZone);

    if (state.ActiveZone == 0) {
        now.State.Remaining = 0;
    } else if (state.Remaining == 0 && ends.contains(state.ActiveZone)) {
        const auto left = ends.at(state.ActiveZone) - clock.Now().Mono;
        now.State.Remaining = static_cast<int>(std::max(left, Duration::zero()) / 1s);
    }
    return now;
}

Info Controller::CurrentInfo() const {
    const MutexLock lock(mutex);
    return info;
}

// It covers the seconds between a start and the poll that sees it.
int Controller::activeZone() const {
    if (state.ActiveZone != 0) return state.ActiveZone;
    for (const auto& [zone, end] : ends) {
        if (end > clock.Now().Mono) return zone;
    }
    return 0;
}

bool Controller::isBusy() const {
    const MutexLock lock(mutex);
    return activeZone() != 0 || !queue.empty();
}

void Controller::changed() const {
    if (On.Changed) On.Changed();
}

// Who answers.

Result<void> Controller::identify(const Client& client) {
    TRY(const auto serial, client.ReadSerial());
    return checkSerial(serial);
}

Result<void> Controller::checkSerial(const std::string& serial) {
    const auto address = link.Address();
    MutexLock lock(mutex);
    const bool identified = info.Serial.empty() || serial == info.Serial;
    const bool news = std::exchange(stranger, identified ? "" : serial) != serial;
    if (identified) return {};
    const Error other(Format("rainbird: {} is now serial {}, not {}; not using it", address, serial,
                             info.Serial));
    lock.Unlock();
    if (news) On.Logf(other.Text());
    return other;
}

void Controller::refreshInfo(const Context& context) {
    const auto read = Client(link, context).ReadInfo();
    if (context.Ended()) return;
    if (!read) return On.Logf(Format("rainbird: reading the controller: {}", read.error()));
    if (!checkSerial(read->Serial)) return;  // the polls fail from now on
    {
        const MutexLock lock(mutex);
        info = *read;
        infoReadAt = clock.Now().Mono;
    }
    if (On.InfoRead) On.InfoRead(*read);
}

bool Controller::relocate() {
    const auto old = link.Address();
    const auto found = On.Relocate ? On.Relocate(old) : "";
    if (found.empty() || found == old) return false;
    On.Logf("rainbird: controller moved to " + found);
    link.SetAddress(found);
    return true;
}

// Polling.

void Controller::Run(const Context& context, const driver::Report& report) {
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

        // Only the first move of a series is tried at once: two addresses may take turns.
        const bool movedBefore = std::exchange(moved, failed == failsUntilFault && relocate());
        if (moved && !movedBefore) continue;
        if (outcome && infoIsOld) refreshInfo(context);
        const auto period = isBusy() ? busyPeriod : idlePeriod;
        if (!wake.WaitFor(context, failed > 0 ? pauseAfterFails[failed - 1] : period)) return;
    }
}

Result<void> Controller::Poll(const Context& context) {
    TRY(const auto mine, turns.Take(context));
    auto outcome = poll(Client(link, context));
    if (!outcome && !context.Ended()) noteFailure(outcome.error());
    changed();
    return outcome;
}

Result<void> Controller::poll(const Client& client) {
    TRY(identify(client));
    TRY(const auto read, client.ReadState(CurrentInfo().Supports));
    noteState(read);
    endUnwanted(client);
    startQueued(client);
    return {};
}

void Controller::noteFailure(const Error& error) {
    MutexLock lock(mutex);
    if (fails == failsUntilFault || ++fails < failsUntilFault) return;
    unwanted.clear();  // when it answers again, such a zone may be watering for another reason
    lock.Unlock();
    On.Logf(Format("rainbird: {} not answering: {}", link.Address(), error));
}

void Controller::noteState(const State& polledState) {
    MutexLock lock(mutex);
    const bool wasDown = std::exchange(fails, 0) == failsUntilFault;
    state = polledState;
    polled = true;
    std::erase_if(ends, [&](const auto& end) { return end.first != polledState.ActiveZone; });
    stacked.erase(state.ActiveZone);
    if (state.ActiveZone == 0) stacked.clear();
    for (auto zone = unwanted.begin(); zone != unwanted.end();) {
        const bool over = *zone != state.ActiveZone && !stacked.contains(*zone);
        zone = over ? unwanted.erase(zone) : std::next(zone);
    }
    lock.Unlock();
    if (wasDown) On.Logf(Format("rainbird: {} answering again", link.Address()));
}

// After a failure the next poll shows whether it still waters, and tries again.
void Controller::endUnwanted(const Client& client) {
    MutexLock lock(mutex);
    const int zone = state.ActiveZone;
    if (!unwanted.contains(zone)) return;
    lock.Unlock();
    if (const auto ended = endActive(client, zone); !ended) {
        return On.Logf(Format("rainbird: zone {}: {}", zone, ended.error()));
    }
    wake.Set();
}

// A run that fails is dropped: it may have begun all the same.
void Controller::startQueued(const Client& client) {
    MutexLock lock(mutex);
    if (activeZone() != 0 || queue.empty() || !state.IrrigationOn) return;
    const run next = queue.front();
    queue.pop_front();
    lock.Unlock();
    if (const auto started = runNow(client, next); !started) {
        On.Logf(Format("rainbird: queued zone {}: {}", next.zone, started.error()));
    }
    wake.Set();
}

// Starting and stopping.

Result<void> Controller::Start(const Context& context, int zone, int64_t seconds) {
    const auto zones = CurrentInfo().Zones;
    if (std::ranges::find(zones, zone) == zones.end()) {
        return Error(Format("rainbird: no zone {}", zone));
    }
    const auto minutes = (std::clamp<int64_t>(seconds, 1, maxMinutes * 60) + 59) / 60;
    TRY(const auto mine, turns.Take(context));
    return start(Client(link, context), {zone, static_cast<int>(minutes)});
}

Result<void> Controller::start(const Client& client, run wanted) {
    MutexLock lock(mutex);
    const bool off = polled && !state.IrrigationOn;
    const int active = activeZone();
    const bool isStacked = stacked.contains(wanted.zone);
    const bool canStack = info.Supports.contains(sip::StackZone);
    const bool idle = active == 0 && queue.empty();
    // Right after an advance, the next on the stack waters and no poll has seen it.
    const bool behindAnother = active != 0 || !stacked.empty();
    if (!off) unwanted.erase(wanted.zone);
    lock.Unlock();

    if (off) {
        On.Logf(Format("rainbird: zone {} not started: watering is off at the controller",
                       wanted.zone));
        return ErrWateringOff;
    }
    if (wanted.zone == active || isStacked) {
        On.Logf(Format("rainbird: zone {} is already {}; Home's start sent nothing", wanted.zone,
                       wanted.zone == active ? "watering" : "waiting at the controller"));
        return {};
    }
    wake.Set();  // the poll waits for this turn's end
    TRY(identify(client));
    if (canStack) return stack(client, wanted, behindAnother);
    if (idle) return runNow(client, wanted);

    lock.Lock();
    if (std::ranges::find(queue, wanted.zone, &run::zone) == queue.end()) queue.push_back(wanted);
    lock.Unlock();
    On.Logf(Format("rainbird: Home queued zone {} for {} min behind zone {}", wanted.zone,
                   wanted.minutes, active));
    changed();
    return {};
}

Result<void> Controller::stack(const Client& client, run wanted, bool behindAnother) {
    On.Logf(
        Format("rainbird: Home started zone {} for {} min (stacked)", wanted.zone, wanted.minutes));
    TRY(client.StackZone(wanted.zone, wanted.minutes));
    if (behindAnother) {
        const MutexLock lock(mutex);
        stacked.insert(wanted.zone);
    } else {
        noteStart(wanted);
    }
    changed();
    return {};
}

Result<void> Controller::runNow(const Client& client, run wanted) {
    On.Logf(Format("rainbird: Home started zone {} for {} min", wanted.zone, wanted.minutes));
    TRY(client.RunZone(wanted.zone, wanted.minutes));
    noteStart(wanted);
    return {};
}

void Controller::noteStart(run started) {
    const MutexLock lock(mutex);
    ends[started.zone] = clock.Now().Mono + started.minutes * 1min;
}

Result<void> Controller::StopZone(const Context& context, int zone) {
    TRY(const auto mine, turns.Take(context));
    return stop(Client(link, context), zone);
}

Result<void> Controller::stop(const Client& client, int zone) {
    MutexLock lock(mutex);
    const bool wasQueued = std::erase_if(queue, [&](run one) { return one.zone == zone; }) > 0;
    const bool isActive = zone == activeZone();
    const bool isStacked = !isActive && stacked.contains(zone);
    if (isStacked) unwanted.insert(zone);
    lock.Unlock();
    if (isStacked) {
        On.Logf(Format("rainbird: zone {} waits at the controller; it ends when it begins", zone));
    }
    if (wasQueued) {
        On.Logf(Format("rainbird: Home took zone {} out of the queue", zone));
        changed();
    }
    if (!isActive) return {};
    wake.Set();
    TRY(identify(client));
    return endActive(client, zone);
}

Result<void> Controller::endActive(const Client& client, int zone) {
    On.Logf(Format("rainbird: Home stopped zone {}", zone));
    TRY(advanceOrStop(client));

    const MutexLock lock(mutex);
    if (cannotAdvance) {
        stacked.clear();
        unwanted.clear();
    }
    stacked.erase(zone);
    unwanted.erase(zone);
    ends.erase(zone);
    if (state.ActiveZone == zone) state.ActiveZone = state.Remaining = 0;
    return {};
}

// Advancing ends the active zone alone; a stop also drops those that are stacked.
Result<void> Controller::advanceOrStop(const Client& client) {
    MutexLock lock(mutex);
    if (!cannotAdvance) {
        lock.Unlock();
        auto advanced = client.Advance();
        if (advanced || !Is(advanced.error(), ErrNak)) return advanced;
        lock.Lock();
        cannotAdvance = true;
    }
    lock.Unlock();
    return client.Stop();
}

Result<void> Controller::Maintain(const Context& context, const Work& work) {
    TRY(const auto mine, turns.Take(context));
    if (isBusy()) return irrigation::ErrZoneBusy;
    const Client client(link, context);
    TRY(identify(client));
    TRY(CheckIdle(client));
    Schedule schedule(link);
    return work(schedule);
}

}  // namespace tarnwel::rainbird
