/*
 * Drives Power with fake TVs on a fake clock, once by a fixed table and once by chance. The table
 * plays writes and polls in order and compares one line of text, in which commands and readings
 * stand as they came. The random test has a model of a TV whose state moves on as time passes;
 * after a long quiet spell the TV, Home's reading and the last wish must agree. Time moves only
 * when the test advances the clock, so delays are exact and a seed can be replayed.
 */
#include "internal/driver/kit/power.h"

#include <gtest/gtest.h>

#include <random>

#include "base/join.h"
#include "base/text.h"
#include "tests/kit/accessory/accessory.h"
#include "tests/kit/clock.h"

namespace tarnwel::driver::tv {
namespace {

using namespace std::chrono_literals;
using std::chrono::seconds;

// Home writes "on" or "off". Then the TV answers polls that are 3 s apart: "+" on, "-" off, "."
// silence. Each row has what Home reads after each poll, and the commands that the TV got.
TEST(Power, FollowsTheTVAndHomesLastWish) {
    // Without a wish, silence becomes off at the fifth silent poll in a row: in "some lost
    // answers" the second gap starts at 12 s and 0 comes at 24 s. "Is woken in vain" writes "on"
    // at 3 s; the key follows at 15 s, once, and at 33 s the wish is 30 s old and the reading
    // falls to 0. In "turned on again by hand", "on" is still ignored 18 s after "off", but counts
    // after 21 s.
    const struct {
        const char *name, *steps, *want;
    } cases[] = {
        {"nothing is known at first", ". . . . .", "? ? ? ? 0"},
        {"some lost answers", "+ . + . . . . .", "1 1 1 1 1 1 1 0"},
        {"starts", "- on . . . +", "0 wake wake 1 wake 1 wake 1 1"},
        {"by its own remote", "- on + -", "0 wake 1 0"},
        {"goes off, and hears no wake-up meanwhile", "+ off on + + - - - +",
         "1 off wake wake 1 wake 1 wake 1 wake 1 wake 1 1"},
        {"is woken in vain", "- on - - - - - - - - - - -",
         "0 wake wake 1 wake 1 wake 1 key 1 wake 1 wake 1 wake 1 wake 1 wake 1 0 0"},
        {"off while it starts", "- on off - - + -", "0 wake 0 0 off 0 0"},
        {"a second off is no toggle", "+ off off + -", "1 off 0 0"},
        {"turned on again by hand", "+ off + + + + + + + +", "1 off 0 0 0 0 0 0 1 1"},
        {"turned on by hand before Home's off", "- off + -", "0 off 0 0"},
        {"the same, and still silent", ". . . . . off . + -", "? ? ? ? 0 0 off 0 0"},
    };
    for (const auto& c : cases) {
        kit::FakeClock clock;
        Poller poller(clock, 30s);
        std::vector<std::string> seen;
        bool isOn = false;
        Power power(Context::Root(clock), poller, hap::Active(),
                    {.Wake = [&]() -> Result<void> {
                         seen.emplace_back("wake");
                         return {};
                     },
                     .TurnOff = [&]() -> Result<bool> {
                         // A call that finds the TV off leaves no trace in `seen`, so an "off" in
                         // a row is one that the TV really got.
                         if (isOn) seen.emplace_back("off");
                         return isOn;
                     },
                     .PressPower = [&]() -> Result<void> {
                         seen.emplace_back("key");
                         return {};
                     }});
        hap::Accessory tv;
        tv.Services = {hap::NewService(hap::service::Television, {power.Char})};
        for (const auto step : Words(c.steps)) {
            // A write takes no time: in "- on off" both come at the instant of the last poll.
            if (step == "on" || step == "off") {
                EXPECT_TRUE(hap::WriteAsController(tv, *power.Char, step == "on" ? 1 : 0));
                continue;
            }
            clock.Advance(3s);
            // Set before Answer, which may call TurnOff, and that looks at it.
            isOn = step == "+";
            power.Answer(step == "." ? Result<bool>(ErrTimeout) : isOn);
            // Read after Answer, so the commands that a poll causes stand before its reading.
            const auto value = power.Char->Value().WholeOr();
            seen.push_back(power.Char->IsKnown() ? std::to_string(value) : "?");
        }
        EXPECT_EQ(JoinTexts(seen, " "), c.want) << c.name;
    }
}

// A TV that answers for a while after "off" that it is on. Its power key toggles. While it starts
// and is off, it is silent, or answers but ignores wake-ups.
class slowTV {
public:
    // Even seeds make a TV that answers in standby and needs its power key, odd ones a TV that is
    // silent there but can be woken.
    explicit slowTV(uint32_t seed) : random(seed), ignoresWakeUps(seed % 2 == 0) {
        tv.Services = {hap::NewService(hap::service::Television, {power.Char})};
    }

    void step() {
        const int what = pick(4);
        // live() also brings the state up to date for the toggle below. While the TV starts, the
        // hand does nothing and the step only polls.
        if (what == 0 && live() != starting) {
            story += "hand ";
            wish.reset();
            state = state == on ? off : on;  // by its own remote, also while it goes off
        } else if (what == 1) {
            glitchUntil = now() + seconds(pick(7));
        } else if (what > 1) {
            wish = what == 2;
            story += *wish ? "on " : "off ";
            EXPECT_TRUE(hap::WriteAsController(tv, *power.Char, *wish ? 1 : 0));
        }
        pass(pick(5));
    }

    void pass(int polls) {
        story += Format("+{} ", polls);
        for (; polls > 0; polls--) {
            clock.Advance(seconds(3));
            power.Answer(ask());
        }
    }

    std::string fault() {
        // 40 polls take 120 s, more than a wish's 30 s, the longest start of 19 s or a glitch of 6
        // s, so what was pending can settle.
        pass(40);
        const bool isOn = state == on;
        const bool isShown = power.Char->Value() == hap::Value(isOn ? 1 : 0);
        return isShown && wish.value_or(isOn) == isOn ? "" : story;
    }

private:
    enum phase { off, starting, on, goingOff };

    MonoTime now() const { return clock.Now().Mono; }
    // The remainder is used since the standard's distributions may give other numbers on another
    // library, and a seed would then tell another story. `below` must be positive.
    int pick(int below) { return static_cast<int>(random() % static_cast<uint32_t>(below)); }

    // Changes that are due happen only when somebody looks, so the other methods call this before
    // they read `state`.
    phase live() {
        if (now() >= until && state == starting) state = on;
        if (now() >= until && state == goingOff) state = off;
        return state;
    }
    Result<bool> ask() {
        // live() must come first, as it updates what the second half reads. A TV that is going off
        // isn't off here, so it still answers that it is on.
        const bool isOff = live() == off || state == starting;
        if (now() < glitchUntil || (isOff && !ignoresWakeUps)) return ErrTimeout;
        return !isOff;
    }
    Result<void> wake() {
        // The call succeeds even if the TV ignores it, as while it goes off: Power can learn that
        // only from later polls.
        if (live() != off || ignoresWakeUps) return {};
        state = starting;
        until = now() + seconds(pick(20));
        return {};
    }
    Result<void> pressPower() {
        // Whatever isn't off goes off at once, even a start, so a needless press undoes an "on".
        state = live() == off ? starting : off;
        until = now() + seconds(pick(5));
        return {};
    }
    Result<bool> turnOff() {
        if (!ask().value_or(false)) return false;
        // A second "off" while the TV goes off turns it on again, against the wish.
        state = state == on ? goingOff : on;
        // At most 17 s, within the time in which Power gives no weight to "on".
        until = now() + seconds(pick(18));
        return true;
    }

    std::minstd_rand random;
    const bool ignoresWakeUps;
    // The order of these three matters: each is built from those before it, and the poller must
    // outlive Power.
    kit::FakeClock clock;
    Poller poller{clock, 30s};
    Power power{Context::Root(clock),
                poller,
                hap::Active(),
                {.Wake = [this] { return wake(); },
                 .TurnOff = [this] { return turnOff(); },
                 .PressPower = [this] { return pressPower(); }}};
    hap::Accessory tv;
    phase state = off;
    MonoTime until, glitchUntil;
    std::optional<bool> wish;  // Home's last one, unless a hand came after it
    std::string story;
};

TEST(Power, DoesHomesLastWishWhateverHappens) {
    for (uint32_t seed = 1; seed <= 500; seed++) {
        slowTV tv(seed);
        for (int i = 0; i < 20; i++) tv.step();
        // Stops at the first seed that fails, and prints the steps that led there.
        ASSERT_EQ(tv.fault(), "") << seed;
    }
}

}  // namespace
}  // namespace tarnwel::driver::tv
