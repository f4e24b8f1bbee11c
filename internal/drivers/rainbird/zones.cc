#include "internal/drivers/rainbird/zones.h"

#include <algorithm>

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

constexpr auto timeToSettle = 15s;

}  // namespace

void Zones::Poll(const State& said, MonoTime now) {
    state = said;
    polled = true;
    if (!state.IrrigationOn) {
        runs.clear();
        queue.clear();
    }
    const int active = state.ActiveZone;
    if (active == 0) state.Remaining = 0;
    if (active == 0 && now < settled) return;
    settled = now;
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

bool Zones::IsStacked(int zone) const {
    const auto own = runs.find(zone);
    return own != runs.end() && own->second.place == place::Waiting;
}

std::set<int> Zones::Waiting() const {
    std::set<int> waiting;
    for (const auto& [zone, own] : runs) {
        if (own.place == place::Waiting && !own.unwanted) waiting.insert(zone);
    }
    for (const auto& queued : queue) waiting.insert(queued.Zone);
    waiting.erase(state.ActiveZone);
    return waiting;
}

Duration Zones::Left(MonoTime now) const {
    const auto own = runs.find(state.ActiveZone);
    if (own == runs.end()) return {};
    return std::max<Duration>(own->second.since + own->second.minutes * 1min - now, {});
}

void Zones::Started(Run run, MonoTime now) {
    runs[run.Zone] = {.minutes = run.Minutes, .since = now};
    settled = now + timeToSettle;
}

void Zones::Stacked(Run run, MonoTime now) {
    const bool waits = Active() != 0 || !runs.empty();
    Started(run, now);
    runs[run.Zone].stacked = true;
    if (waits) runs[run.Zone].place = place::Waiting;
}

void Zones::Advanced(MonoTime now) {
    runs.erase(Active());
    state.ActiveZone = state.Remaining = 0;
    settled = now + timeToSettle;
}

void Zones::Stopped() {
    runs.clear();
    state.ActiveZone = state.Remaining = 0;
}

void Zones::SetWanted(int zone, bool wanted) {
    if (const auto own = runs.find(zone); own != runs.end()) own->second.unwanted = !wanted;
}

bool Zones::ActiveIsUnwanted() const {
    const auto own = runs.find(Active());
    return own != runs.end() && own->second.unwanted;
}

void Zones::ForgetUnwanted() {
    std::erase_if(runs, [](const auto& entry) { return entry.second.unwanted; });
}

void Zones::Queue(Run run) {
    if (std::ranges::find(queue, run.Zone, &Run::Zone) == queue.end()) queue.push_back(run);
}

bool Zones::Unqueue(int zone) {
    return std::erase_if(queue, [&](const Run& one) { return one.Zone == zone; }) > 0;
}

std::optional<Zones::Run> Zones::TakeNext() {
    if (Active() != 0 || queue.empty()) return {};
    const auto next = queue.front();
    queue.pop_front();
    return next;
}

}  // namespace tarnwel::rainbird
