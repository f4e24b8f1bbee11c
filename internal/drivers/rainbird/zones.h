#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <set>

#include "base/clock.h"
#include "internal/drivers/rainbird/sip.h"

namespace tarnwel::rainbird {

// What is known of a controller's zones: what it said last, and what Home has asked of it since. It
// has no lock, clock or network; those are the Controller's.
//
// A zone that Home starts waters at once, or waits for its turn: at a controller that can stack
// runs, else in our own queue.
class Zones {
public:
    struct Run {
        int Zone = 0;
        int Minutes = 0;
    };

    // Folds in what the controller says now. For some seconds after a command that may be how it was
    // before.
    void Poll(const State& said, MonoTime now);

    const State& Said() const { return state; }
    bool WateringOff() const { return polled && !state.IrrigationOn; }
    bool Polled() const { return polled; }
    // The zone that waters, as the controller says or was just told. 0 is none.
    int Active() const;
    bool Idle() const { return Active() == 0 && runs.empty() && unwanted.empty() && queue.empty(); }
    bool IsStacked(int zone) const;
    std::set<int> Awaited() const;      // those that Home has started and that don't water yet
    Duration Left(MonoTime now) const;  // of the active zone, by our own count

    // What the controller was told and has acknowledged. A stacked run begins at once if nothing
    // else waters or waits there.
    void Started(Run run, MonoTime now);
    void Stacked(Run run, MonoTime now);
    void Advanced(MonoTime now);  // the active zone has ended
    void Stopped(MonoTime now);   // all have, those on the stack too

    // A zone that Home has stopped is to be ended until the controller says that it is dry: no
    // command takes it off the stack, and one that ends it can get lost.
    void SetWanted(int zone, bool wanted);
    bool ActiveIsUnwanted() const;

    void Queue(Run run);            // once for each zone
    bool Unqueue(int zone);         // false when it doesn't wait here
    std::optional<Run> TakeNext();  // from the queue, when it may start

private:
    enum class place : uint8_t { Told, Waiting, Watering };
    struct run {
        rainbird::Zones::place place = place::Told;
        bool stacked = false;  // another zone can come before it
        int minutes = 0;
        MonoTime since;  // it was told to the controller, or began after waiting there
    };

    void follow(MonoTime now);
    void forgetUnwanted();

    State state;
    bool polled = false;
    MonoTime heard;           // when it was last polled
    MonoTime settled;         // until then it may tell of the time before the last command
    int ended = 0;            // the zone that watered until a command ended it
    std::map<int, run> runs;  // at the controller, by zone
    std::set<int> unwanted;
    std::deque<Run> queue;
};

}  // namespace tarnwel::rainbird
