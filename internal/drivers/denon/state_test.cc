/*
 * Checks how a receiver's reports become a State, from single lines through lines that teach a
 * Dialect to answers and status documents. Each table pairs raw input with expected text. The
 * helper below flattens a State into a bracketed list, so one string comparison covers all its
 * fields.
 */
#include <gtest/gtest.h>

#include "base/text.h"
#include "internal/drivers/denon/client.h"

namespace tarnwel::denon {
namespace {

// The reported values.
std::string text(const State& state) {
    // The order is fixed and an unset field adds no word, so "[50]" also proves that the line
    // reported nothing but a volume.
    std::vector<std::string> words;
    if (state.Power) words.emplace_back(*state.Power ? "on" : "off");
    if (state.Input) words.push_back(*state.Input);
    if (state.Volume) words.push_back(std::to_string(*state.Volume));
    if (state.Mute) words.emplace_back(*state.Mute ? "muted" : "audible");
    return ListText(words);
}

TEST(State, Lines) {
    const std::pair<const char*, const char*> cases[] = {
        {"ZMON", "[on]"},      {"ZMOFF", "[off]"},  {"PWSTANDBY", "[off]"},
        {"PWON", "ignored"},   {"MUON", "[muted]"}, {"SISAT/CBL", "[SAT/CBL]"},
        {"MV05", "[5]"},       {"MV505", "[50]"},   {"MVMAX 98", "ignored"},
        {"MVMAX", "ignored"},  {"MV5", "ignored"},  {"MV-5", "ignored"},
        {"MV5050", "ignored"}, {"SI", "ignored"},   {"P", "ignored"},
        {"ZMONLY", "ignored"}, {"SI?", "ignored"},
    };
    for (const auto& [line, want] : cases) {
        // A fresh dialect for each line: no case depends on an earlier one. With it PWSTANDBY
        // means off, but PWON is ignored.
        const auto told = ParseLine(line, {});
        EXPECT_EQ(told ? text(*told) : "ignored", want) << line;
    }
}

TEST(State, ModelsSpeakDifferently) {
    const struct {
        const char *name, *lines, *want, *commands;
    } cases[] = {
        {"several zones", "ZMOFF PWON ZMON PWSTANDBY", "[off] ignored [on] [off]", "ZMON MV09"},
        {"one zone", "PWSTANDBY PWON", "[off] [on]", "PWON MV09"},
        {"one that knows the main zone, too", "PWON ZMON PWON", "[on] [on] ignored", "ZMON MV09"},
        {"half steps", "MV055 MV05 MV505", "[5] [5] [50]", "ZMON MV09"},
        {"always three digits", "MV030 MV055 MV100 MV000", "[30] [55] [100] [0]", "ZMON MV009"},
    };
    // The dialect lives for a whole case, as earlier lines change the meaning of later ones. PWON
    // counts as the main zone's power until a ZM line is seen, and is ignored afterwards. MV055 is
    // 5 by default, its half step dropped, but 55 once MV030 has shown that levels have three
    // digits.
    for (const auto& c : cases) {
        Dialect dialect;
        std::string told;
        for (const auto line : Words(c.lines)) {
            // Learning comes first, so a line already counts for its own reading: MV030 opens its
            // case and gives 30.
            dialect.Learn(line);
            const auto state = ParseLine(line, dialect);
            told += (told.empty() ? "" : " ") + (state ? text(*state) : "ignored");
        }
        EXPECT_EQ(told, c.want) << c.name;
        EXPECT_EQ(Format("{} {}", dialect.PowerCommand(true), dialect.VolumeCommand(9)), c.commands)
            << c.name;
    }
}

TEST(State, Answers) {
    // Answers count by position: the first zone1 is the power and the last one the mute, though
    // both say on or off. A volume of -30.5 plus 80 is 49.5, cut to 49. An ABSOLUTE dispvalue of
    // 30.0 wins over the volume, while a RELATIVE one leaves -40.0 + 80 = 40.
    const std::pair<const char*, const char*> cases[] = {
        {"<cmd><zone1>ON</zone1><zone2>OFF</zone2></cmd>"
         "<cmd><zone1><source>Internet Radio </source></zone1></cmd>"
         "<cmd><zone1><volume>-30.5</volume><limit>OFF</limit></zone1></cmd>"
         "<cmd><zone1>off</zone1><zone2>on</zone2></cmd>",
         "[on NET 49 audible]"},
        {"<cmd><zone1>ON</zone1></cmd><cmd><zone1><source>NET</source></zone1></cmd>"
         "<cmd><zone1><volume>-40.0</volume><disptype>ABSOLUTE</disptype>"
         "<dispvalue>30.0</dispvalue></zone1></cmd><cmd><zone1>on</zone1></cmd>",
         "[on NET 30 muted]"},
        {"<cmd><zone1>ON</zone1></cmd><cmd><zone1><source>NET</source></zone1></cmd>"
         "<cmd><zone1><volume>-40.0</volume><disptype>RELATIVE</disptype>"
         "<dispvalue>-40.0dB</dispvalue></zone1></cmd><cmd><zone1>on</zone1></cmd>",
         "[on NET 40 muted]"},
        {"<error>2</error><cmd><zone1>ON</zone1></cmd>", "denon: status is incomplete"},
    };
    for (const auto& [answers, want] : cases) {
        const auto state = ParseAnswers(Format("<rx>{}</rx>", answers));
        EXPECT_EQ(state ? text(*state) : state.error().Text(), want);
    }
}

TEST(State, Document) {
    // A zonePower that isn't empty wins over power, whatever its case. Volumes are held within
    // 0..100: -85 + 80 = -5 becomes 0, and 1e300 becomes 100.
    const struct {
        const char *power, *zonePower, *volume, *want;
    } cases[] = {
        {"ON", "", " -30.5", "[on GAME 49 muted]"},
        {"ON", "OFF", "-85", "[off GAME 0 muted]"},
        {"STANDBY", "on", "+20", "[on GAME 100 muted]"},
        {"ON", "", "1e300", "[on GAME 100 muted]"},
        {"ON", "", "--", "[on GAME 0 muted]"},
        {"", "", "0", "denon: status has no power"},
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
