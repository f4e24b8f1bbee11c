#pragma once

#include <cstdint>
#include <deque>
#include <map>
#include <optional>
#include <set>

#include "base/clock.h"
#include "internal/drivers/rainbird/client.h"

namespace tarnwel::rainbird {

// The state of a controller's zones: its last report, and Home's requests since then. The
// Controller adds the lock, the clock and the network.
//
// A zone that Home starts waters at once or waits for its turn: on the controller's stack if it has
// one, else in our own queue.
class Zones {
public:
    struct Run {
        int Zone = 0;
        int Minutes = 0;
        WallTime AskedAt;  // by Home
    };

    void Poll(const State& said, MonoTime now);

    const State& Said() const { return state; }
    bool WateringOff() const { return polled && !state.IrrigationOn; }
    bool Polled() const { return polled; }
    // The watering zone: the one that the controller reports, or the one it was just told to start.
    // 0 is none.
    int Active() const;
    bool Idle() const;  // nothing waters, waits, or may follow in the controller's own program
    bool IsStacked(int zone) const;
    std::set<int> Awaited() const;      // started by Home and not watering yet
    Duration Left(MonoTime now) const;  // of the active zone, by our own count

    // Call these after the controller has acknowledged the command. A stacked run starts at once if
    // nothing else waters or waits there.
    void Started(Run run, MonoTime now);
    void Stacked(Run run, MonoTime now);
    void Advanced(MonoTime now);  // the active zone has ended
    void Stopped(MonoTime now);   // all zones have ended, stacked ones too

    // An unwanted zone is one that Home has stopped. It stays unwanted until the controller reports
    // that it is neither watering nor waiting: no command removes a zone from the stack, and a stop
    // can get lost.
    void SetWanted(int zone, bool wanted);
    bool ActiveIsUnwanted() const;

    void Queue(Run run);     // does nothing if the zone is already queued
    bool Unqueue(int zone);  // false if it wasn't queued
    const std::deque<Run>& Queued() const { return queue; }
    std::optional<Run> Next() const;  // the next queued run, if it may start now

private:
    enum class place : uint8_t { Told, Waiting, Watering };
    struct run {
        rainbird::Zones::place place = place::Told;
        bool stacked = false;  // other zones may run first
        int minutes = 0;
        MonoTime since;  // when the controller got the command, or when a waiting run started
    };
    // For some seconds after a zone has started or ended, the controller may still report the state
    // before, or that none waters: it pauses between two zones. The first report of anything else
    // ends this, and so does the first one after these seconds.
    struct transition {
        MonoTime until;
        std::set<int> ended;     // zones that may still be reported
        bool inProgram = false;  // the last one wasn't Home's: the controller's program may go on

        bool explains(int active, MonoTime now) const {
            return now < until && (active == 0 || ended.contains(active));
        }
    };

    void follow(MonoTime now);
    void forgetUnwanted();

    State state;
    bool polled = false;
    MonoTime heard;  // when it was last polled
    transition recent;
    std::map<int, run> runs;  // at the controller, by zone
    std::set<int> unwanted;
    std::deque<Run> queue;
};

}  // namespace tarnwel::rainbird
