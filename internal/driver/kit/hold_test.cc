/*
 * Tests Hold in three ways on a fake clock: short written stories with the events that Home must
 * get, one send that takes longer than the patience, and random runs against a simulated device.
 * The stories go through a built accessory, so they check what reaches Home and not only the value
 * of Char. The random runs have no expected list; instead the simulated device knows what it has
 * been, and the changes that Home shows are checked against that.
 */
#include "internal/driver/kit/hold.h"

#include <gtest/gtest.h>

#include <deque>
#include <random>
#include <set>

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;

// The target of an alarm: 0 is home, 1 away, 3 off. "w1" is a write by Home, "r1" a report, "?" a
// poll and "=1" its answer. "x0" means that the first write failed, "l0" that its answer was lost.
// "W1" replaces the last write, which was never sent, "a" is an outage, "b" its end, "R1" the value
// of the last run, and "+30" are seconds.
TEST(Hold, NoOldReportShowsAfterAWrite) {
    // The number 18 in the events is the target's ID. In "longer with each write" the second write
    // comes at 40 s and starts 60 s of its own, so 3 returns at 100 s and not at 60 s. In "lost on
    // its way there" the first loss would end at 25 s, but the write at 24 s replaces it, and its
    // own loss ends at 49 s.
    const struct {
        const char* name;
        const char* story;
        const char* want;  // the events
    } cases[] = {
        {"nothing was written", "r3 r1 r0", "18=1 18=0"},
        {"the old value after a write", "r3 w1 r3 r3 r1 r3", "18=1 18=3"},
        {"before the first report", "w1 r3 r1 r3", "18=1 18=3"},
        {"the old value is also the last wish", "r3 w1 w3 r3 r1 r3 r1", "18=1 18=3 18=1"},
        {"reports of only the last", "r3 w1 w0 r3 r0 r1", "18=1 18=0 18=1"},
        {"on its way through others", "r3 w1 r0 r1 r0", "18=1 18=0"},
        {"written as it is already", "r3 w3 r1 r3 r1", "18=1"},
        {"never reported", "r3 w1 r3 +59 r3 +1", "18=1 18=3"},
        {"longer with each write", "r3 w1 +40 w0 +40 r3 +20", "18=1 18=0 18=3"},
        {"refused", "r3 w1 x0", "18=1 18=3"},
        {"refused before the first report", "R3 w1 x0", "18=1 18=3"},
        {"lost before the first report", "R3 w1 l0 +25", "18=1 18=3"},
        {"carried out without any report", "R3 w1 +145", "18=1"},
        {"carried out, and its answer lost", "r3 w1 l0 r1", "18=1"},
        {"lost on its way there", "r3 w1 l0 +24 w0 l1 +25", "18=1 18=0 18=3"},
        {"lost in an outage", "r3 w1 l0 a +90 r3 b", "18=1 18=3"},
        {"not reported after an outage", "r3 w1 a +90 b +145", "18=1 18=3"},
        {"not all were sent", "r3 w1 w3 W1 r1 r3", "18=1 18=3 18=1 18=3"},
        {"none was sent before", "r3 w1 W3 r3 r1", "18=1 18=3 18=1"},
        {"only an earlier one refused", "r3 w1 w0 x0 r3 r0", "18=1 18=0"},
        {"an answer that a write overtook", "r3 ? w1 r1 =3 +10 ? =3", "18=1 18=3"},
        {"an answer that a report overtook", "r3 ? r1 =3 ? =1", "18=1"},
        {"answers from before two reports", "r3 r0 +2 r1 ? =3 ? =0 +10 ? =3", "18=0 18=1 18=3"},
        {"an answer that lags behind a report", "r3 w1 r1 ? =3 +9 ? =3 +1 ? =3", "18=1 18=3"},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        kit::MemoryIDs ids;
        // The 10 s are the lag: in "answers from before two reports" 1 is reported at 2 s, so the
        // answers 3 and 0 are dropped, and a 3 counts again from 12 s on.
        Hold target(clock, hap::SecurityTargetState(), Hold::CloudPatience, 10s);
        std::vector<uint64_t> writes;
        target.Char->OnWrite = [&](const hap::Value& value) -> Result<void> {
            writes.push_back(target.Write(value));
            target.Sent(writes.back());
            return {};
        };
        hap::Builder builder(ids, "alarm:1", {});
        builder.AddPrimary("alarm", hap::service::SecuritySystem,
                           {hap::Name("Alarm"), target.Char});
        const auto alarm = builder.Build().value();
        kit::Events events(*alarm);

        for (const auto step : Words(c.story)) {
            const auto number = ParseNumber(step.substr(1)).value_or(0);
            switch (step[0]) {
                case 'W':
                    kit::WriteCharacteristic(*alarm, 18, number);
                    // The new write is already in the path when the one before it fails. So "r3 w1
                    // W3" goes from 3, 1, 3 to 3, 3, and the next report of 3 ends the wish.
                    target.Fail(writes.at(writes.size() - 2));
                    break;
                case 'w': kit::WriteCharacteristic(*alarm, 18, number); break;
                case 'R': target.Char->Restore(number); break;
                case 'r': target.Report(number); break;
                case 'a': alarm->Lost(); break;
                case 'b': alarm->Answered(); break;
                case '?': target.Ask(); break;
                case '=': target.Answer(number); break;
                case 'x': target.Fail(writes.at(static_cast<size_t>(number))); break;
                case 'l': target.Lose(writes.at(static_cast<size_t>(number))); break;
                case '+': clock.Advance(std::chrono::seconds(number)); break;
                default: FAIL() << step;
            }
        }
        EXPECT_EQ(events.Take(), c.want) << c.name;
    }
}

TEST(Hold, PatienceBeginsWhenTheDeviceHasTheValue) {
    kit::FakeClock clock;
    Hold lamp(clock, hap::Brightness(), Hold::DevicePatience);
    lamp.Report(20);
    lamp.Char->OnWrite = [&](const hap::Value& level) {
        return lamp.Send(level, [&]() -> Result<void> {
            // This report counts as heard, so the old level returns right after the 5 s of
            // patience. Without it, Hold would wait up to 25 s more for a report.
            lamp.Report(20);
            clock.Advance(9s);
            return {};
        });
    };
    const hap::Accessory accessory;
    EXPECT_TRUE(hap::WriteAsController(accessory, *lamp.Char, 40));
    clock.Advance(4s);
    EXPECT_EQ(lamp.Char->Value(), hap::Value(40));
    clock.Advance(1s);
    EXPECT_EQ(lamp.Char->Value(), hap::Value(20));
}

// A device that takes each command after a while and reports each change, also those by hand.
class reportingDevice {
public:
    explicit reportingDevice(uint32_t seed) : random(seed) {
        held.Report(0);
        held.Char->OnWrite = [this](const hap::Value& to) {
            return held.Send(to, [&]() -> Result<void> {
                if (chance(8)) return Error("refused");
                // From here on only values that come after this command may show, so the earlier
                // ones are forgotten.
                taken.clear();
                schedule(commands, static_cast<int>(to.WholeOr()));
                return {};
            });
        };
    }

    void step() {
        const int value = pick(4);
        if (chance(2)) {
            const hap::Accessory accessory;
            story += Format("w{} ", value);
            if (!hap::WriteAsController(accessory, *held.Char, value)) story += "refused ";
            shown = held.Char->Value();
        } else if (commands.empty() && reports.empty()) {
            // Never a value that Home writes: its late report would look like the answer.
            story += Format("hand{} ", value + 4);
            become(value + 4);
        }
        pass(milliseconds(pick(4000)));
    }

    void pass(Duration time) {
        story += Format("+{} ", time / milliseconds(1));
        // Goes in steps of 250 ms and rounds up, so 300 ms advance the clock by 500. Commands come
        // before reports, so that a report due at once still arrives in the same step.
        for (; time > Duration::zero(); time -= milliseconds(250)) {
            clock.Advance(milliseconds(250));
            while (const auto command = due(commands)) become(*command);
            while (const auto report = due(reports)) held.Report(*report);
            if (held.Char->Value() == shown) continue;
            shown = held.Char->Value();
            // A change is false while a command is still on its way, or if the device has not had
            // that value since it took the last command. The "!" marks it for `fault`.
            if (!commands.empty() || !taken.contains(shown.WholeOr())) {
                story += Format("false {}! ", shown.WholeOr());
            }
        }
    }

    std::string fault() {
        // Longer than the 5 s of patience, the 25 s for another report and the delays of the
        // queues together, so Home must agree with the device by then.
        pass(std::chrono::seconds(40));
        const bool isFalse = story.find('!') != story.npos;
        return isFalse || held.Char->Value() != hap::Value(value) ? story : "";
    }

private:
    using queue = std::deque<std::pair<MonoTime, int>>;

    int pick(int below) { return static_cast<int>(random() % static_cast<uint32_t>(below)); }
    bool chance(int of) { return pick(of) == 0; }
    void become(int to) {
        taken.insert(to);
        // Told to be what it already is, the device reports nothing, and Hold must get by without
        // it.
        if (std::exchange(value, to) != to) schedule(reports, to);
    }
    void schedule(queue& into, int what) {
        const auto at = clock.Now().Mono + milliseconds(pick(1500));
        // Never before the one ahead of it: if that is due at 1400 ms, one picked for 300 ms also
        // waits until 1400. Both queues stay in order.
        into.emplace_back(into.empty() ? at : std::max(at, into.back().first), what);
    }
    std::optional<int> due(queue& from) {
        if (from.empty() || from.front().first > clock.Now().Mono) return {};
        const int what = from.front().second;
        from.pop_front();
        return what;
    }

    std::minstd_rand random;
    kit::FakeClock clock;
    Hold held{clock, hap::Brightness(), Hold::DevicePatience};
    int value = 0;
    std::set<int64_t> taken{0};  // what the device has been since it took the last command
    queue commands, reports;
    hap::Value shown{0};
    std::string story;
};

TEST(Hold, ShowsNothingFalseWhateverHappens) {
    for (uint32_t seed = 1; seed <= 1000; seed++) {
        // The clock is fake and the seed fixes the random choices, so a failing seed plays the
        // same story again.
        reportingDevice device(seed);
        for (int i = 0; i < 20; i++) device.step();
        ASSERT_EQ(device.fault(), "") << seed;
    }
}

}  // namespace
}  // namespace tarnwel::driver
