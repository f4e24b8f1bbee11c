#include "internal/driver/kit/hold.h"

#include <gtest/gtest.h>

#include "base/text.h"
#include "homekit/hap/builder.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver {
namespace {

using namespace std::chrono_literals;

// The target of an alarm: 0 is home, 1 away, 3 off. "w1" is a write by Home, "r1" a report, "?" a
// poll and "=1" its answer. "x0" means that the first write failed, "l0" that its answer was lost.
// "W1" replaces a write that was never sent, and "+30" are seconds.
TEST(Hold, NoOldReportShowsAfterAWrite) {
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
        {"written as it is already", "r3 w3 r1", "18=1"},
        {"never reported", "r3 w1 r3 +59 r3 +1", "18=1 18=3"},
        {"longer with each write", "r3 w1 +40 w0 +40 r3 +20", "18=1 18=0 18=3"},
        {"refused", "r3 w1 x0", "18=1 18=3"},
        {"carried out, and its answer lost", "r3 w1 l0 r1", "18=1"},
        {"lost on its way there", "r3 w1 l0 +24 w0 l1 +25", "18=1 18=0 18=3"},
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
        Hold target(clock, hap::SecurityTargetState(), Hold::CloudPatience, 10s);
        std::vector<uint64_t> writes;
        bool inPlace = false;
        target.Char->OnWrite = [&](const hap::Value& value) -> Result<void> {
            writes.push_back(inPlace ? target.Rewrite(value) : target.Write(value));
            return {};
        };
        hap::Builder builder(ids, "alarm:1", {});
        builder.AddPrimary("alarm", hap::service::SecuritySystem,
                           {hap::Name("Alarm"), target.Char});
        const auto alarm = builder.Build().value();
        kit::Events events(*alarm);

        for (const auto step : Words(c.story)) {
            const auto number = ParseNumber(step.substr(1)).value_or(0);
            inPlace = step[0] == 'W';
            switch (step[0]) {
                case 'W':
                case 'w': kit::WriteCharacteristic(*alarm, 18, number); break;
                case 'r': target.Report(number); break;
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

}  // namespace
}  // namespace tarnwel::driver
