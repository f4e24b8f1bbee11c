/*
 * Checks the made-up sensors from a controller's side, by writing settings and reading attributes
 * of sensor 2 in a trial home. The first test follows a value from the home through average,
 * limits and contact until it is too old. The second shows what a new setting resets and which
 * values are refused.
 */
#include <gtest/gtest.h>

#include "internal/helper/trial_test.h"

namespace tarnwel::helper {
namespace {

using matter::Int;
using matter::Text;
using matter::Uint;

constexpr uint16_t sensor = 1104;  // number 2
constexpr uint16_t answer = 1105;
enum Attribute : uint32_t { Sources = 31, Function, Threshold, Minutes, Figure };

TEST(Sensors, UseTheHomesValues) {
    Trial home({.Numbers = 1, .Sensors = 2});
    std::optional<Reading> told;
    home.Own->SetHomeValues([&](const std::string& accessory, const std::string& control) {
        EXPECT_EQ(accessory + " " + control, "kitchen temp/1");
        return told;
    });
    EXPECT_EQ(home.Write(sensor, Sources, Text("home:kitchen/temp/1,number:1")), "ok");
    EXPECT_EQ(home.Write(sensor, Function, Uint(1)), "ok");
    EXPECT_EQ(home.Read(sensor, Figure), "null");
    EXPECT_EQ(home.Read(sensor, 0, temperatureCluster), "null");

    // The reading's age is measured on the monotonic clock, so the step of the wall clock doesn't
    // matter. Number 1 is 0, and (-41.01 + 0) / 2 = -20.505 gives -2051 hundredths.
    told = {-41.01, home.Clock.Now().Mono};
    home.Clock.StepWall(-24h);  // it was ahead
    home.Advance(10s);
    EXPECT_EQ(home.Read(sensor, Figure), "-2051");
    EXPECT_EQ(home.Read(sensor, 0, temperatureCluster), "-2051");
    EXPECT_TRUE(home.IsClosed(answer));
    told->Value = 5e9;
    // The reading keeps its old time and is now exactly two hours old, which still counts. Ten
    // seconds later it doesn't.
    home.Advance(2h - 10s);
    EXPECT_EQ(home.Read(sensor, Figure), "100000000");
    EXPECT_EQ(home.Read(sensor, 0, temperatureCluster), "32766");
    EXPECT_FALSE(home.IsClosed(answer));
    home.Advance(10s);
    EXPECT_EQ(home.Read(sensor, Figure), "null");
    EXPECT_TRUE(home.IsClosed(answer));
}

TEST(Sensors, NewSettingsForgetTheHistory) {
    Trial home({.Numbers = 1, .Sensors = 2});
    home.Write(sensor, Sources, Text("number:1"));
    home.Write(sensor, Function, Uint(4));
    home.Write(sensor, Minutes, Uint(1));
    home.Advance(30s);
    EXPECT_EQ(home.Read(sensor, Figure), "0");
    // This discards the events so far, so that the next call returns those of the threshold alone.
    home.Happened();
    EXPECT_EQ(home.Write(sensor, Threshold, Int(-1)), "ok");
    EXPECT_EQ(home.Happened(), "saved, 1104:31, 1104:32, 1104:33, 1104:34, 1104:35");
    EXPECT_EQ(home.Read(sensor, Figure), "null");
    // The kind takes signed integers for unsigned settings too, so -1 fails at the limits and not
    // as a wrong type.
    EXPECT_EQ(home.Write(sensor, Function, Int(-1)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(sensor, Function, Uint(9)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(home.Write(sensor, Sources, Text("number:1,")), "im: CONSTRAINT_ERROR");
}

}  // namespace
}  // namespace tarnwel::helper
