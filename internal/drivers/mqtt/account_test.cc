/*
 * Checks topic matching and the validation of a thing against two tables of cases. Each row holds
 * an input and its expected outcome, and one loop per table runs the rows. For validation the
 * outcome is the full error text, so a reworded message fails here too.
 */
#include "internal/drivers/mqtt/account.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::mqtt {
namespace {

TEST(Topic, Match) {
    // Levels count, not characters: "home/" has two levels, the second of them empty, so "home/+"
    // matches it but doesn't match "home", which has one.
    const std::tuple<const char*, const char*, bool> cases[] = {
        {"home/#", "home", true},
        {"home/#", "home/a/b", true},
        {"home/#", "homes", false},
        {"#", "$SYS/uptime", true},
        {"home/+/state", "home/x/state", true},
        {"home/+/state", "home//state", true},
        {"home/+/state", "home/x/y/state", false},
        {"home/+", "home", false},
        {"home/+", "home/", true},
        {"home/a", "home/a/b", false},
        {"home/a", "home/a/", false},
        {"home/a", "Home/a", false},
    };
    for (const auto& [filter, topic, want] : cases) {
        EXPECT_EQ(Match(filter, topic), want) << filter << " " << topic;
    }
}

TEST(Thing, Check) {
    // A motion sensor needs no set topic, so with this name and type only the topic can make the
    // check fail.
    const auto reading = [](std::string topic) {
        return Thing{.Name = "Hall", .Type = "motion", .Get = std::move(topic)};
    };
    // Some rows also fix which rule speaks first: a motion thing with an empty topic breaks two
    // rules, and the error names the missing get or set topic, not the missing get topic.
    const std::pair<Thing, std::string> cases[] = {
        {{.Name = "Lamp", .Type = "light", .Get = "a"},
         "mqtt: type \"light\": want one of switch, outlet, lightbulb, contact, motion, "
         "temperature, humidity"},
        {{.Name = " ", .Type = "switch", .Get = "a"}, "mqtt: a switch needs a name"},
        {reading(""), "mqtt: Hall needs a get or set topic"},
        {{.Name = "Hall", .Type = "motion", .Set = "a"},
         "mqtt: a motion reads its get topic, so Hall needs one"},
        {{.Name = "Hall", .Type = "motion", .Get = "a", .SetBrightness = "b"},
         "mqtt: a motion only reads, so Hall takes no set topic"},
        {{.Name = "Lamp", .Type = "switch", .Get = "a", .GetBrightness = "b"},
         "mqtt: only a lightbulb has brightness topics"},
        {{.Name = "Lamp", .Type = "lightbulb", .Set = "a", .SetBrightness = "cmd/+"},
         "mqtt: can't publish to the wildcard topic \"cmd/+\""},
        {{.Name = "Lamp", .Type = "switch", .Set = "a", .OnValue = "1", .OffValue = "1"},
         "mqtt: Lamp's on and off payloads are both \"1\""},

        // Topics that would make a broker disconnect.
        {reading("+/küche/+/#"), "ok"},
        {reading(std::string(65535, 'a')), "ok"},
        {reading(std::string(65536, 'a')),
         "mqtt: the topic \"" + std::string(100, 'a') + "\" is longer than 65535 bytes"},
        {reading("sensor+"), "mqtt: the topic \"sensor+\" has a + or # that isn't a whole level"},
        {reading("a/b#"), "mqtt: the topic \"a/b#\" has a + or # that isn't a whole level"},
        {reading("a/#/"), "mqtt: the topic \"a/#/\" goes on after its #"},
        {reading({"a\0", 2}), R"(mqtt: the topic "a\x00" has a control character)"},
        {{.Name = "Lamp", .Type = "switch", .Set = "a\xff"},
         R"(mqtt: the topic "a\xff" isn't UTF-8)"},
    };
    // Show gives "ok" for success and the message for a failure, so one column of strings serves
    // both.
    for (const auto& [thing, want] : cases) EXPECT_EQ(kit::Show(thing.Check()), want);
}

}  // namespace
}  // namespace tarnwel::mqtt
