#include "internal/driver/kit/television.h"

#include <gtest/gtest.h>

#include "base/join.h"
#include "base/text.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver::tv {
namespace {

using namespace std::chrono_literals;

// Home writes "on" or "off". Then the TV answers polls that are 3 s apart: "+" on, "-" off, "."
// silence. Each row has what Home reads after each poll, and the commands that the TV got.
TEST(Power, FollowsTheTVAndHomesLastWish) {
    const struct {
        const char *name, *steps, *want;
    } cases[] = {
        {"nothing is known at first", ". .", "? 0"},
        {"one lost answer", "+ . + . .", "1 1 1 1 0"},
        {"starts", "- on . . . +", "0 wake 1 wake 1 wake 1 1"},
        {"by its own remote", "- on + -", "0 wake 1 0"},
        {"goes off, and hears no wake-up meanwhile", "+ off on + - - +",
         "1 off wake 1 wake 1 wake 1 1"},
        {"is woken in vain", "- on - - - - - - - - - - -",
         "0 wake wake 1 wake 1 wake 1 wake 1 wake 1 wake 1 wake 1 wake 1 wake 1 0 0"},
        {"off while it starts", "- on off - - + -", "0 wake 0 0 off 0 0"},
        {"a second off is no toggle", "+ off off + -", "1 off 0 0"},
        {"an off that wasn't heard", "+ off + + + + -", "1 off 0 0 0 off 0 0"},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        Poller poller(clock, 30s);
        std::vector<std::string> seen;
        bool isOn = false;
        Power power(Context::Root(clock), poller, Active(),
                    {.Wake = [&]() -> Result<void> {
                         seen.emplace_back("wake");
                         return {};
                     },
                     .TurnOff = [&]() -> Result<bool> {
                         if (isOn) seen.emplace_back("off");
                         return isOn;
                     }});
        hap::Accessory tv;
        tv.Services = {hap::NewService(hap::service::Television, {power.Char()})};
        for (const auto step : Words(c.steps)) {
            if (step == "on" || step == "off") {
                EXPECT_TRUE(hap::WriteAsController(tv, *power.Char(), step == "on" ? 1 : 0));
                continue;
            }
            clock.Advance(3s);
            isOn = step == "+";
            power.Ask();
            power.Answer(step == "." ? Result<bool>(ErrTimeout) : isOn);
            const auto read = power.Char()->read();
            seen.push_back(read ? std::to_string(read->WholeOr()) : "?");
        }
        EXPECT_EQ(JoinTexts(seen, " "), c.want) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::driver::tv
