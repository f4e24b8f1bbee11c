/*
 * Checks the conversions between hue with saturation, x and y, and colour temperature, and then a
 * ColorControl that runs timed changes of them. The fixture sends raw commands through a probe and
 * moves a fake clock by hand, so a change gets no further than the test lets it. Results come back
 * in three ways: the attributes that the probe reads, the list of attributes reported since the
 * last Told(), and a count of OnChange calls. Told() empties its list, so some tests call it just
 * to drop what came before.
 */
#include "matter/cluster/color.h"

#include <gtest/gtest.h>

#include <cmath>

#include "base/text.h"
#include "matter/cluster/color_control.h"
#include "tests/kit/clock.h"
#include "tests/matter/cluster_probe.h"

namespace tarnwel::cluster {
namespace {

using matter::ClusterProbe;
using matter::Null;
using matter::Uint;
using namespace std::chrono_literals;

// Three decimals let whole points be compared as strings and hide differences further down.
std::string text(const Color::Point& point) { return Format("{:.3f} {:.3f}", point.X, point.Y); }

Color temperature(uint16_t mireds) {
    Color color;
    color.Mode = ColorMode::Temperature;
    color.Mireds = mireds;
    return color;
}

TEST(Color, Conversions) {
    const struct {
        Color color;
        const char* xy;
    } cases[] = {
        {HueSatColor(0, 0), "0.313 0.329"},     {HueSatColor(0, 100), "0.640 0.330"},
        {HueSatColor(120, 100), "0.300 0.600"}, {HueSatColor(240, 100), "0.150 0.060"},
        {temperature(370), "0.459 0.411"},
    };
    for (const auto& c : cases) EXPECT_EQ(text(c.color.XY()), c.xy);
    // Mireds are a million divided by the kelvins, so white at 6504 K is about 153.75.
    EXPECT_NEAR(HueSatColor(0, 0).Temperature(), 1e6 / 6504, 0.1) << "daylight";
    for (const uint16_t mireds : {120, 240, 370, 470}) {  // two approximations that must agree
        // The temperature goes to x and y by one formula and comes back by another, so 1.5 percent
        // of error is allowed: 5.55 mireds at 370.
        const auto point = temperature(mireds).In(ColorMode::XY, 1, 1000);
        EXPECT_NEAR(point.Temperature(), mireds, mireds * 0.015);
    }
    EXPECT_EQ(hue16(360), 0);
    EXPECT_EQ(hue16(-90), hue16(270));
    // With 65536 steps to a turn this is about 65535.98, which rounds to 65536 and has to wrap to
    // 0.
    EXPECT_EQ(hue16(359.9999), 0) << "rounds to a whole turn";
    EXPECT_EQ(HueSatColor(0, 130).Sat, 254);
    EXPECT_EQ(HueSatColor(0, -3).Sat, 0);
    // Temperatures this cold share one end point instead of running on along the curve.
    EXPECT_EQ(text(MiredsToXY(0)), text(MiredsToXY(40)));
    for (int hue = 0; hue < 360; hue += 15) {
        const auto point = HueSatToXY(hue, 0.8);
        const auto back = XYToHueSat(point.X, point.Y);
        // The shift by half a turn keeps the error away from the seam of the circle. For hue 0 and
        // a result of 359.9, 359.9 + 180 + 360 is 899.9, and the remainder is 179.9, just 0.1 from
        // the wanted 180.
        EXPECT_NEAR(std::fmod(back.Hue + 180 - hue + 360, 360), 180, 0.5) << hue;
        EXPECT_NEAR(back.Sat, 0.8, 0.01) << hue;
    }
    // The limits bind only a temperature that is worked out. The given 500 stays although it is
    // above 400, while the white below, at about 154, is raised to 200.
    const auto filled = temperature(500).Fill(153, 400);
    EXPECT_EQ(filled.Mireds, 500) << "given, not worked out";
    EXPECT_GT(filled.Sat, 100);
    EXPECT_EQ(HueSatColor(0, 0).Fill(200, 400).Mireds, 200);
}

// A coloured light that is on, at hue 0 and half saturation, with limits of 153 and 500 mireds.
// The clock is declared first because the light, the cluster and the probe are all built with it.
class ColorControlTest : public testing::Test {
protected:
    ColorControlTest() {
        control->OnChange = [this](const Color&) { changes++; };
    }

    // A command's fields and its two options octets.
    std::string invoke(uint32_t command, std::vector<int> fields, bool options = true) {
        // Two zero octets for the options mask and its override leave the cluster's own options in
        // force.
        if (options) fields.insert(fields.end(), {0, 0});
        return probe.Invoke(command, [&](tlv::Writer& to) {
            for (size_t i = 0; i < fields.size(); i++) {
                const auto tag = static_cast<uint8_t>(i);
                // The first two fields of these commands are signed, as x and y can move down; a
                // negative number cast to unsigned would arrive as a huge one.
                if (command == 0x08 || command == 0x09) {
                    i < 2 ? to.Int(tag, fields[i]) : to.Uint(tag, static_cast<uint64_t>(fields[i]));
                } else {
                    to.Uint(tag, static_cast<uint64_t>(fields[i]));
                }
            }
        });
    }

    kit::FakeClock clock;
    const std::shared_ptr<OnOff> light = std::make_shared<OnOff>(true, clock);
    const std::shared_ptr<ColorControl> control =
        NewColorControl(light, true, 153, 500, HueSatColor(0, 50), clock);
    ClusterProbe probe{control, clock};
    int changes = 0;
};

// The status tells two kinds of refusal apart. A number past its range, such as hue 255, x 65280
// or a time of 65535, is a constraint error; an unknown direction or mode, a move at rate 0 or a
// step of nothing is an invalid command. Rate 0 is fine for a stop, and a maximum of 0 mireds
// means no limit, so 400 with 0 passes where 400 with 300 fails.
TEST_F(ColorControlTest, Refusals) {
    const struct {
        uint32_t command;
        std::vector<int> fields;
        const char* want;
    } cases[] = {
        {0x00, {255, 0, 0}, "im: CONSTRAINT_ERROR"},
        {0x00, {1, 4, 0}, "im: INVALID_COMMAND"},
        {0x00, {1, 0, 65535}, "im: CONSTRAINT_ERROR"},
        {0x01, {1, 0}, "im: INVALID_COMMAND"},
        {0x01, {0, 0}, "ok"},
        {0x02, {2, 5, 0}, "im: INVALID_COMMAND"},
        {0x07, {65280, 0, 0}, "im: CONSTRAINT_ERROR"},
        {0x09, {0, 0, 0}, "im: INVALID_COMMAND"},
        {0x4B, {1, 5, 400, 300}, "im: CONSTRAINT_ERROR"},
        {0x4B, {1, 5, 400, 0}, "ok"},
        {0x4C, {2, 5, 0, 0, 0}, "im: INVALID_COMMAND"},
        {0x0B, {}, "im: UNSUPPORTED_COMMAND"},
    };
    for (const auto& c : cases) EXPECT_EQ(invoke(c.command, c.fields), c.want) << c.command;
    EXPECT_EQ(invoke(0x00, {1, 0, 0, 0}, false), "im: INVALID_COMMAND") << "no override";

    ClusterProbe white(NewColorControl(nullptr, false, 0, 0, HueSatColor(9, 9), clock), clock);
    EXPECT_EQ(white.Read(0x00), "im: UNSUPPORTED_ATTRIBUTE");
    // The three answers are joined: mode 2, though the initial colour was a hue, and then both
    // limits, raised from 0 to 1.
    EXPECT_EQ(white.Read(0x08) + white.Read(0x400B) + white.Read(0x400C), "211");
    EXPECT_EQ(white.Invoke(0x00), "im: UNSUPPORTED_COMMAND");
}

// Each change takes 20 tenths of a second, so one second is halfway. From 0 to 192 the short way
// is 64 down, and half of that is -32, or 224 on a circle of 256.
TEST_F(ColorControlTest, DirectionsOfTheHue) {
    const struct {
        const char* name;
        int hue;
        int direction;
        int halfway;  // the hue halfway through the change
    } cases[] = {
        {"half a turn goes up", 128, 0, 64},
        {"shorter way down", 192, 0, 224},
        {"longer way up", 192, 1, 96},
        {"up", 192, 2, 96},
        {"down", 64, 3, 160},
        {"nowhere", 0, 1, 0},
    };
    for (const auto& c : cases) {
        control->Set(HueSatColor(0, 50));
        EXPECT_EQ(invoke(0x00, {c.hue, c.direction, 20}), "ok");
        clock.Advance(1s);
        EXPECT_EQ(control->Color().Hue >> 8, c.halfway) << c.name;
        clock.Advance(1s);
        EXPECT_EQ(control->Color().Hue >> 8, c.hue) << c.name;
        EXPECT_FALSE(control->Moving());
    }
}

// The cases build on each other, so their order matters: the x steps go from 20000 to 52000 and
// then to 84000, which is cut to 65279. The last one goes from hue 250 to 260, which wraps to 4.
TEST_F(ColorControlTest, TargetsStayWithinTheLight) {
    const struct {
        const char* name;
        uint32_t command;
        std::vector<int> fields;
        uint32_t attribute;
        const char* want;
    } cases[] = {
        {"saturation up", 0x04, {1, 10}, 1, "254"},
        {"saturation step down", 0x05, {3, 255, 0}, 1, "0"},
        {"x and y", 0x07, {20000, 30000, 0}, 3, "20000"},
        {"x step", 0x09, {32000, 0, 0}, 3, "52000"},
        {"x step to the end", 0x09, {32000, 0, 0}, 3, "65279"},
        {"x down", 0x08, {-30000, 0}, 3, "0"},
        {"cold", 0x0A, {20, 0}, 7, "153"},
        {"warm with a limit", 0x4B, {1, 500, 0, 300}, 7, "300"},
        {"a limit outside", 0x4C, {3, 500, 0, 100, 0}, 7, "153"},
        {"both limits beyond", 0x4B, {3, 500, 600, 700}, 7, "500"},
        {"hue step around the circle", 0x06, {250, 9, 0}, 0, "250"},
        {"and over its end", 0x02, {1, 10, 5}, 0, "4"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(invoke(c.command, c.fields), "ok") << c.name;
        // Long enough for the slowest case, the saturation that climbs by 10 a second.
        clock.Advance(1min);
        EXPECT_EQ(probe.Read(c.attribute), c.want) << c.name;
    }
}

TEST_F(ColorControlTest, ReportsALongChangeOnceASecond) {
    EXPECT_EQ(invoke(0x03, {0, 50}), "ok");
    EXPECT_EQ(probe.Told(), "0x2");
    clock.Advance(4900ms);
    // The saturation falls for five seconds, so 4.9 seconds hold four reports. The remaining time,
    // 0x2, is told at the start and the end but not as it counts down.
    EXPECT_EQ(probe.Told(), "0x1 0x1 0x1 0x1");
    EXPECT_EQ(changes, 4);
    clock.Advance(1s);
    EXPECT_EQ(probe.Told(), "0x2 0x1");
    EXPECT_EQ(changes, 5);

    EXPECT_EQ(invoke(0x01, {1, 10}), "ok");  // it turns without end
    EXPECT_EQ(probe.Read(2), "65535");
    clock.Advance(30s);
    EXPECT_TRUE(control->Moving());
    probe.Told();
    changes = 0;
    control->Set(HueSatColor(200, 50));
    clock.Advance(10s);
    // A new hue and saturation also alter the derived x, y and mireds, so all of them are
    // reported, along with the end of the endless turn.
    EXPECT_EQ(probe.Told(), "0x2 0x0 0x1 0x3 0x4 0x7");
    EXPECT_EQ(changes, 0) << "the device knows";
}

TEST_F(ColorControlTest, ACommandBetweenTwoStepsStartsFromTheCurrentColor) {
    EXPECT_EQ(invoke(0x07, {10000, 10000, 0}), "ok");
    EXPECT_EQ(invoke(0x07, {20000, 10000, 10}), "ok");
    clock.Advance(250ms);
    EXPECT_EQ(invoke(0x09, {1, 0, 0}), "ok");
    // A quarter of the way from 10000 to 20000 is 12500, and the step adds 1. The command has to
    // bring the colour up to the present before it adds anything.
    EXPECT_EQ(probe.Read(3), "12501");
}

TEST_F(ColorControlTest, ANewModeEndsTheOldChanges) {
    EXPECT_EQ(invoke(0x03, {254, 100}), "ok");
    EXPECT_EQ(invoke(0x0A, {300, 0}), "ok");
    EXPECT_FALSE(control->Moving());
    EXPECT_EQ(probe.Read(8), "2");
    EXPECT_EQ(invoke(0x01, {1, 1}), "ok");
    EXPECT_EQ(invoke(0x03, {254, 0}), "ok");
    EXPECT_TRUE(control->Moving()) << "the hue, in the same mode";
    EXPECT_EQ(invoke(0x47, {}), "ok");
    EXPECT_FALSE(control->Moving());
    light->Set(false);
    // While the light is off the command still answers ok but changes nothing, until bit 0 of the
    // options allows it.
    EXPECT_EQ(invoke(0x03, {7, 0}), "ok");
    EXPECT_EQ(probe.Read(1), "254") << "not while it is off";
    EXPECT_EQ(probe.Write(0x0F, Uint(1)), "ok");
    EXPECT_EQ(invoke(0x03, {7, 0}), "ok");
    EXPECT_EQ(probe.Read(1), "7");
    EXPECT_EQ(probe.Write(0x0F, Uint(2)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(probe.Write(0x4010, Uint(0)), "im: CONSTRAINT_ERROR");
    EXPECT_EQ(probe.Write(0x4010, Null()), "ok");
}

// A move with mode 0 is a stop. Hue and saturation stop together, x and y stop everything, and hue
// and temperature leave each other alone. No stop may switch the colour mode. The clock stands
// still here, so Moving() shows the effect of the commands alone.
TEST_F(ColorControlTest, Stop) {
    enum : uint32_t { Hue = 0x01, Saturation = 0x04, XY = 0x08, Temperature = 0x4B };
    const std::vector<int> up = {1, 10};
    const std::vector<int> colder = {3, 1, 0, 0};
    const struct {
        const char* name;
        uint32_t move;
        std::vector<int> way;
        uint32_t stop;
        std::vector<int> nothing;
        bool goesOn;
    } cases[] = {
        {"hue", Hue, up, Hue, {0, 0}, false},
        {"hue with the saturation", Hue, up, Saturation, {0, 0}, false},
        {"not the hue with the temperature", Hue, up, Temperature, {0, 0, 0, 0}, true},
        {"temperature", Temperature, colder, Temperature, {0, 0, 0, 0}, false},
        {"not the temperature with the hue", Temperature, colder, Hue, {0, 0}, true},
        {"all with x and y", Temperature, colder, XY, {0, 0}, false},
    };
    for (const auto& c : cases) {
        // Also ends the movement that a case with goesOn leaves behind.
        control->Set(HueSatColor(0, 50));
        EXPECT_EQ(invoke(c.move, c.way), "ok");
        EXPECT_TRUE(control->Moving()) << c.name;
        const auto mode = probe.Read(8);
        EXPECT_EQ(invoke(c.stop, c.nothing), "ok");
        EXPECT_EQ(control->Moving(), c.goesOn) << c.name;
        EXPECT_EQ(probe.Read(8), mode) << c.name;
    }
}

}  // namespace
}  // namespace tarnwel::cluster
