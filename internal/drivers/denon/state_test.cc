#include "internal/drivers/denon/state.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel::denon {
namespace {

std::string text(const State& state) {
    return Format("{} [{}] {}{}", state.Power ? "on" : "off", state.Input, state.Volume,
                  state.Mute ? " muted" : "");
}

TEST(State, Lines) {
    const std::pair<const char*, const char*> cases[] = {
        {"PWON", "on [] 0"},   {"MUON", "off [] 0 muted"}, {"SISAT/CBL", "off [SAT/CBL] 0"},
        {"MV05", "off [] 5"},  {"MV505", "off [] 50"},     {"MVMAX 98", "ignored"},
        {"MVMAX", "ignored"},  {"MV5", "ignored"},         {"MV-5", "ignored"},
        {"MV5050", "ignored"}, {"SI", "ignored"},          {"P", "ignored"},
        {"PWONLY", "ignored"},
    };
    for (const auto& [line, want] : cases) {
        State state;
        EXPECT_EQ(state.Apply(line) ? text(state) : "ignored", want) << line;
    }
}

TEST(State, Document) {
    const struct {
        const char *power, *zonePower, *volume, *want;
    } cases[] = {
        {"ON", "", " -30.5", "on [GAME] 49 muted"},     {"ON", "OFF", "-85", "off [GAME] 0 muted"},
        {"STANDBY", "on", "+20", "on [GAME] 98 muted"}, {"ON", "", "1e300", "on [GAME] 98 muted"},
        {"ON", "", "--", "on [GAME] 0 muted"},          {"", "", "0", "denon: status has no power"},
    };
    for (const auto& c : cases) {
        const auto state = ParseStatus(
            Format("<item><Power><value>{}</value></Power><ZonePower><value>{}</value></ZonePower>"
                   "<InputFuncSelect><value>GAME </value></InputFuncSelect><MasterVolume><value>{}"
                   "</value></MasterVolume><Mute><value>On</value></Mute></item>",
                   c.power, c.zonePower, c.volume));
        EXPECT_EQ(state ? text(*state) : state.error().Text(), c.want);
    }
}

}  // namespace
}  // namespace tarnwel::denon
