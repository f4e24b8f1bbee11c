/*
 * Plays random starts, stops, programs and waits against a real Controller whose link is a
 * simulated garden. The garden plays both sides: it carries out the commands that arrive through
 * Sip, and it knows from Start and Stop what the user wants. Time passes second by second in
 * passSecond, and wherever water, wishes and the shown state disagree for too long, the first
 * fault is kept with the log that led to it.
 */
#include "internal/drivers/rainbird/zones.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <set>
#include <string>

#include "base/text.h"
#include "internal/drivers/rainbird/controller.h"
#include "tests/kit/clock.h"
#include "tests/kit/log.h"
#include "tests/kit/octets.h"

namespace tarnwel::rainbird {
namespace {

using namespace std::chrono_literals;

constexpr int patience = 40;  // seconds until a stop counts and a watering zone shows

// A simulated controller that waters, and its user. It pauses between two zones, and for some
// seconds after a command it reports the state before it. Its own program waters the zones 4 and 5.
class garden final : public Link {
public:
    // Without StackZone among the supported commands, waiting zones have to go through Home's own
    // queue.
    garden(bool canStack, int pause, int lag)
        : pause(pause),
          lag(lag),
          model(*this, clock,
                {.Serial = "0123456789ABCDEF",
                 .Zones = {1, 2, 3, 4, 5},
                 .Supports = {sip::CombinedState, canStack ? sip::StackZone : sip::Advance}}) {
        model.On.Logf = log.Print();
    }

    void Start(int zone, int minutes) {
        log.Print()(Format("start {}", zone));
        // Has to come before the model's Start, which may send the command at once: Sip reports a
        // fault for a zone that isn't wanted.
        wanted.insert(zone);
        for (auto& run : runs) {
            // A new start takes back an earlier stop, so this run may water to its end again.
            if (run.Zone == zone) run.StoppedFor = -1;
        }
        EXPECT_TRUE(model.Start(life, zone, minutes * 60));
        pass(1);
    }
    void Stop(int zone) {
        log.Print()(Format("stop {}", zone));
        wanted.erase(zone);
        for (auto& run : runs) {
            // A stop applies to a zone of the program only while it waters; one that is still to
            // come isn't cancelled.
            const bool isMeant = run.IsHomes || zone == active();
            if (run.Zone == zone && isMeant && run.StoppedFor < 0) run.StoppedFor = 0;
        }
        EXPECT_TRUE(model.StopZone(life, zone));
        pass(1);
    }
    void StartProgram(int minutes) {
        // The program starts only after a dry spell, so that it doesn't mix with Home's runs or
        // their last reports.
        if (!runs.empty() || dryFor < patience) return;
        log.Print()("program");
        for (const int zone : {4, 5}) runs.push_back({.Zone = zone, .Left = minutes * 60});
    }
    void PassTime(int seconds) {
        pass(seconds);
        EXPECT_TRUE(model.Poll(life));
        const auto shown = model.Snapshot();
        const int zone = shown.State.ActiveZone;
        // A zone gets some time to show up, because of the lag and the polls in between.
        if (active() != 0 && runs.front().Watered > patience && zone != active()) {
            fault("waters and doesn't show it", active());
        }
        for (const int one : wanted) {
            if (one != zone && !shown.Awaited.contains(one)) fault("waits and shows off", one);
        }
    }

    // What went wrong, after all that happened before; "" if nothing did.
    std::string Fault() const { return faults; }
    bool WaitsForWater() const { return !wanted.empty(); }

    std::string Address() const override { return "10.0.0.7"; }
    Result<Bytes> Sip(const Context&, ByteView command) override {
        // Taken before the command changes anything, because this is what will be reported during
        // the lag.
        const int before = reported();
        switch (command[0]) {
            case sip::Serial: return kit::FromHex("850123456789ABCDEF");
            case sip::CombinedState:
                return kit::FromHex(Format("CC0E1E0F1977EA0000000100640000{:02X}", before));
            case sip::Advance: end(); break;
            case sip::RunZone:
                while (!runs.empty()) end();
                [[fallthrough]];
            case sip::StackZone:
                if (!wanted.contains(command[2])) fault("was started after its stop", command[2]);
                runs.push_back({.Zone = command[2], .Left = command[3] * 60, .IsHomes = true});
                break;
            default: ADD_FAILURE() << HexUpper(command);
        }
        // Further commands during the lag don't replace or prolong the old state. Reading the
        // state returns earlier and starts no lag.
        if (oldFor <= 0) {
            old = before;
            oldFor = lag;
        }
        return Bytes{1, command[0]};
    }

private:
    struct run {
        int Zone = 0;
        int Left = 0;  // seconds, like all numbers here
        bool IsHomes = false;
        int Watered = 0;
        // Stays -1 until Home stops the zone, then counts up from 0; passing the limit is a fault.
        int StoppedFor = -1;  // watered since Home's stop
    };

    int active() const { return runs.empty() || pauseLeft > 0 ? 0 : runs.front().Zone; }
    int reported() const { return oldFor > 0 ? old : active(); }

    void pass(int seconds) {
        clock.Advance(seconds * 1s);
        for (; seconds > 0; seconds--) passSecond();
    }
    void passSecond() {
        oldFor--;
        dryFor = runs.empty() ? dryFor + 1 : 0;
        if (runs.empty()) return;
        if (pauseLeft > 0) {
            // The next zone is reported as soon as it waters, even if the lag would last longer.
            if (--pauseLeft == 0) oldFor = 0;
            return;
        }
        auto& now = runs.front();
        now.Watered++;
        if (now.StoppedFor >= 0 && ++now.StoppedFor > patience) fault("wasn't stopped", now.Zone);
        // A run of one minute starts with 60 and ends in its 60th second. Pauses don't count,
        // since they return above.
        if (--now.Left > 0) return;
        wanted.erase(now.Zone);
        goOn();
        oldFor = 0;
    }
    // An end by command, unlike the natural one in passSecond. It is a fault unless Home has
    // stopped the run, so a start that pushes out another zone is noticed.
    void end() {
        if (runs.empty()) return;
        if (runs.front().StoppedFor < 0) fault("was cut short", runs.front().Zone);
        goOn();
    }
    void goOn() {
        runs.pop_front();
        // There is a pause only if another zone follows.
        pauseLeft = runs.empty() ? 0 : pause;
    }
    void fault(const char* what, int zone) {
        // Later faults are often consequences of the first, so they are dropped.
        if (faults.empty()) faults = Format("{}zone {} {}", log.Text(), zone, what);
    }

    const int pause, lag;
    kit::FakeClock clock;
    const Context life = Context::Root(clock);
    kit::Log log;
    std::deque<run> runs;  // the first one waters, unless the controller pauses
    int pauseLeft = 0;
    int old = 0;  // the zone that is still reported
    int oldFor = 0;
    int dryFor = patience;
    std::set<int> wanted;  // started by Home, and not yet watered to the end
    std::string faults;
    // Declared last, because it is built with the clock and has to be destroyed before the members
    // that it uses.
    Controller model;
};

TEST(Zones, WaterAsHomeAndTheControllerWant) {
    for (unsigned round = 0; round < 200; round++) {
        // The round is the seed, so a failed round can be repeated exactly from its number.
        std::mt19937 random(round);
        // Gives 1 to `most`: zones 1 to 3 are started, but any of the 5 may be stopped, the
        // program's too.
        const auto upTo = [&](unsigned most) { return static_cast<int>(random() % most) + 1; };
        garden yard(round % 2 == 0, upTo(8), upTo(4));
        for (int step = 0; step < 100; step++) {
            switch (upTo(8)) {
                case 1:
                case 2: yard.Start(upTo(3), upTo(2)); break;
                case 3: yard.Stop(upTo(5)); break;
                case 4: yard.StartProgram(upTo(2)); break;
                default: yard.PassTime(upTo(15));
            }
        }
        // Lets the remaining runs finish, for up to 1000 seconds. A zone that is still wanted then
        // was forgotten.
        for (int poll = 0; poll < 100 && yard.WaitsForWater(); poll++) yard.PassTime(10);
        ASSERT_EQ(yard.Fault(), "") << "round " << round;
        ASSERT_FALSE(yard.WaitsForWater()) << "round " << round;
    }
}

}  // namespace
}  // namespace tarnwel::rainbird
