/*
 * Keeps one picture of the zones from two sources that can disagree for a while: the controller's
 * reports, which Poll takes in, and the commands that it has acknowledged. A command changes the
 * picture at once and opens a transition, during which Poll discounts reports that may be
 * outdated. Once a report can't be explained that way, it decides which runs still exist.
 */
#include "internal/drivers/rainbird/zones.h"

#include <algorithm>
#include <utility>

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

constexpr auto timeToSettle = 15s;
constexpr auto maxSilence = 2min;

}  // namespace

void Zones::Poll(const State& said, MonoTime now) {
    // After a long silence, a zone that Home stopped may be watering for another reason.
    if (std::exchange(heard, now) + maxSilence < now) forgetUnwanted();
    // Compares with the previous report, so this has to come before the new one is stored.
    if (state.ActiveZone != 0 && said.ActiveZone == 0) Advanced(now);
    // Once something else has been reported, a later report of an ended zone means that it waters
    // again.
    if (!recent.ended.contains(said.ActiveZone)) recent.ended.clear();
    state = said;
    polled = true;
    if (!state.IrrigationOn) {
        runs.clear();
        queue.clear();
    }
    if (recent.explains(said.ActiveZone, now)) {
        state.ActiveZone = 0;
    } else {
        recent = {};
        follow(now);
    }
    if (state.ActiveZone == 0) state.Remaining = 0;
    // Goes by the raw report: state.ActiveZone may just have been set to 0 for a zone that is
    // still reported.
    std::erase_if(unwanted,
                  [&](int zone) { return zone != said.ActiveZone && !runs.contains(zone); });
}

// If runs has zone 1 watering and zone 2 stacked, a report of 2 drops 1 and marks 2 as watering. A
// report of 0 drops both.
void Zones::follow(MonoTime now) {
    const int active = state.ActiveZone;
    std::erase_if(runs, [&](const auto& entry) {
        const auto& [zone, own] = entry;
        const bool waits = active != 0 && own.stacked && own.place != place::Watering;
        return zone != active && !waits;
    });
    for (auto& [zone, own] : runs) {
        if (zone != active) {
            own.place = place::Waiting;
            continue;
        }
        // A run that waited counts its minutes from now, any other from its command.
        if (own.place == place::Waiting) own.since = now;
        own.place = place::Watering;
    }
}

int Zones::Active() const {
    if (state.ActiveZone != 0) return state.ActiveZone;
    const auto told = std::ranges::find_if(
        runs, [](const auto& entry) { return entry.second.place == place::Told; });
    return told == runs.end() ? 0 : told->first;
}

bool Zones::Idle() const {
    return Active() == 0 && !recent.inProgram && runs.empty() && unwanted.empty() && queue.empty();
}

bool Zones::IsStacked(int zone) const {
    const auto own = runs.find(zone);
    return own != runs.end() && own->second.place == place::Waiting;
}

std::set<int> Zones::Awaited() const {
    std::set<int> awaited;
    for (const auto& [zone, own] : runs) {
        if (own.place != place::Watering && !unwanted.contains(zone)) awaited.insert(zone);
    }
    for (const auto& queued : queue) awaited.insert(queued.Zone);
    awaited.erase(state.ActiveZone);
    return awaited;
}

// A run of 10 minutes has 6 left after 4. The result is zero for a zone that Home didn't start.
Duration Zones::Left(MonoTime now) const {
    const auto own = runs.find(state.ActiveZone);
    if (own == runs.end()) return {};
    return std::max<Duration>(own->second.since + own->second.minutes * 1min - now, {});
}

void Zones::Started(Run run, MonoTime now) {
    runs[run.Zone] = {.minutes = run.Minutes, .since = now};
    recent.until = now + timeToSettle;
    recent.ended.erase(run.Zone);
}

void Zones::Stacked(Run run, MonoTime now) {
    // Must be read before Started, which adds this run and would make it true.
    const bool waits = Active() != 0 || recent.inProgram || !runs.empty();
    const auto ended = recent.ended;
    Started(run, now);
    runs[run.Zone].stacked = true;
    if (!waits) return;
    runs[run.Zone].place = place::Waiting;
    recent.ended = ended;  // perhaps this zone, which waits for another run now
}

// If the zone wasn't Home's, inProgram holds back our queue until the reports settle.
void Zones::Advanced(MonoTime now) {
    const int zone = Active();
    const bool wasHomes = runs.erase(zone) > 0;
    recent.until = now + timeToSettle;
    recent.ended.insert(zone);
    recent.inProgram = !wasHomes;
    state.ActiveZone = state.Remaining = 0;
}

void Zones::Stopped(MonoTime now) {
    Advanced(now);
    runs.clear();
    recent.inProgram = false;
}

void Zones::SetWanted(int zone, bool wanted) {
    if (wanted) {
        unwanted.erase(zone);
    } else {
        unwanted.insert(zone);
    }
}

bool Zones::ActiveIsUnwanted() const { return unwanted.contains(Active()); }

// Drops the runs too, or Awaited would show the stopped zones again.
void Zones::forgetUnwanted() {
    std::erase_if(runs, [&](const auto& entry) { return unwanted.contains(entry.first); });
    unwanted.clear();
}

void Zones::Queue(Run run) {
    if (std::ranges::find(queue, run.Zone, &Run::Zone) == queue.end()) queue.push_back(run);
}

bool Zones::Unqueue(int zone) {
    return std::erase_if(queue, [&](const Run& one) { return one.Zone == zone; }) > 0;
}

// Leaves the run in the queue. An unwanted zone blocks it, as that may still water or wait at the
// controller.
std::optional<Zones::Run> Zones::Next() const {
    if (Active() != 0 || recent.inProgram || !unwanted.empty() || queue.empty()) return {};
    return queue.front();
}

}  // namespace tarnwel::rainbird
