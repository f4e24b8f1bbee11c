/*
 * Checks the adaptive lighting codec in both directions, and the temperature that a curve gives.
 * Requests are built from hex pieces: item() adds type and length, and update() nests a whole
 * schedule. text() flattens a parsed result or its error into one string, so a single table holds
 * accepted and refused requests alike. The last test needs no octets: it fills a Schedule by hand
 * and calls At().
 */
#include "homekit/adaptive/schedule.h"

#include <gtest/gtest.h>

#include "tests/kit/octets.h"

namespace tarnwel::adaptive {
namespace {

using namespace std::chrono_literals;

// A request that switches off has Update but no Next, and shows as "update 10 " with nothing after
// the space. ID, Start and ID3 aren't printed, so equal texts say nothing about them.
std::string text(const Result<Control>& control) {
    if (!control) return control.error().Text();
    std::string all;
    if (control->Read) all += Format("read {} ", *control->Read);
    if (control->Update) all += Format("update {} ", *control->Update);
    if (control->Next) {
        const auto& next = *control->Next;
        all += Format("by {} in {}-{} every {} ms, told every {} ms:", next.AdjustIID,
                      next.MinBrightness, next.MaxBrightness, next.UpdateInterval / 1ms,
                      next.NotifyInterval / 1ms);
        for (const auto& entry : next.Curve) {
            all += Format(" {}+{}b after {} ms for {} ms", entry.Mired, entry.Factor,
                          entry.Transition / 1ms, entry.Hold / 1ms);
        }
    }
    return all;
}

// Written as a home hub does: 300 mireds for 2 s, then to 200 within 1 s. The hold time is in the
// second entry.
constexpr const char* start = "0208 0102030405060708";
// Numbers have the low octet first, and temperatures are 4-octet floats: 00009643 is 0x43960000,
// or 300. In the second entry 0000003f is 0.5, e803 is 1000 ms and d007 is 2000 ms.
constexpr const char* entry1 = "0112 0104 00000000 0204 00009643 0301 00 0401 00";
constexpr const char* entry2 = "0114 0104 0000003f 0204 00004843 0302 e803 0402 d007";
constexpr const char* range = "0306 010101 020164";

// The length is a single octet, so the content may have 255 octets at most.
std::string item(int type, const std::string& inside) {
    const auto octets = kit::FromHex(inside);
    return Hex(Bytes{static_cast<uint8_t>(type), static_cast<uint8_t>(octets.size())}) +
           Hex(octets);
}

std::string update(const std::string& parameters, const std::string& curve,
                   const std::string& rest = "") {
    return item(2, item(1, "01010a" + item(2, parameters) + "030101" + item(5, curve) + rest));
}

// The empty item 0000 keeps the two entries apart, as both have type 1. 020109 makes 9 the
// characteristic that shifts the curve.
const std::string curve = std::string(entry1) + "0000" + entry2 + "020109" + range;

// Of two zero intervals only the one for updates becomes 60 s; the other stays 0. The float
// 0000c07f is a NaN.
TEST(Schedule, ReadsWhatHomeWrites) {
    const struct {
        const char* name;
        std::string octets;
        const char* want;
    } cases[] = {
        {"a schedule", update(start, curve),
         "update 10 by 9 in 1-100 every 60000 ms, told every 600000 ms: 300+0b after 0 ms for 2000 "
         "ms 200+0.5b after 1000 ms for 0 ms"},
        {"intervals of zero", update(start, curve, "060100 080100"),
         "update 10 by 9 in 1-100 every 60000 ms, told every 0 ms: 300+0b after 0 ms for 2000 ms "
         "200+0.5b after 1000 ms for 0 ms"},
        {"off", item(2, item(1, "01010a 030100")), "update 10 "},
        {"off by absence", item(2, item(1, "01010a")), "update 10 "},
        {"read", item(1, "01010a"), "read 10 "},
        {"nothing", "", "adaptive: malformed transition control"},
        {"neither", "030100", "adaptive: malformed transition control"},
        {"cut", "0105", "tlv8: truncated item"},
        {"short start", update("0207 01020304050607", curve),
         "adaptive: malformed transition control"},
        {"one entry", update(start, std::string(entry1) + range),
         "adaptive: malformed transition control"},
        {"factor of 8 octets",
         update(start, "0116 0108 0000000000000000 0204 00009643 0301 00 0401 00 0000" +
                           std::string(entry2) + range),
         "adaptive: malformed transition control"},
        {"no number",
         update(start, "0112 0104 00000000 0204 0000c07f 0301 00 0401 00 0000" +
                           std::string(entry2) + range),
         "adaptive: malformed transition control"},
        {"a time without end",
         update(start, "0119 0104 00000000 0204 00009643 0308 ffffffffffffffff 0401 00 0000" +
                           std::string(entry2) + range),
         "adaptive: malformed transition control"},
        {"maximum below minimum",
         update(start, std::string(entry1) + "0000" + entry2 + "0306 010164 020101"),
         "adaptive: malformed transition control"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(text(ParseControl(kit::FromHex(c.octets))), c.want) << c.name;
    }
}

TEST(Schedule, KeptFormReadsBack) {
    const auto first = ParseControl(kit::FromHex(update(start, curve)));
    ASSERT_TRUE(first) << first.error();
    EXPECT_EQ(text(ParseControl(first->Next->Update())), text(first));
    // The elapsed second is sent as e803, 1000 ms. The request had neither ID nor ID3: the first
    // is answered by the empty item 0100, the second by no item.
    EXPECT_EQ(first->Next->Status(1s),
              kit::FromHex("0115 01010a 020c 0100 0208 0102030405060708 0302 e803"));
    EXPECT_EQ(Supported(9, 300), kit::FromHex("0106 010109 020101 0000 0107 01022c01 020102"));
    EXPECT_EQ(Hex(OffAnswer()), "0200");
}

// The way from 400 to 200 mireds fills the second hour. After 90 minutes half of it is done: 300
// mireds and a factor of 0.5, which adds 25 at 50 percent. Brightness is held to 1-100, so 150
// gives 200 + 100 and 0 gives 200 + 1.
TEST(Schedule, TemperatureAlongTheCurve) {
    Schedule schedule;
    schedule.Curve = {{400, 0, 0ms, 1h}, {200, 1, 1h, 0ms}};
    schedule.MinBrightness = 1;
    schedule.MaxBrightness = 100;
    Schedule late = schedule;
    // The first point has nothing to come from: there is no temperature during these ten minutes,
    // and all that follows comes ten minutes later.
    late.Curve[0].Transition = 10min;
    const struct {
        const Schedule& schedule;
        Duration offset;
        double brightness;
        std::optional<double> want;
    } cases[] = {
        {schedule, 0min, 50, 400},    {schedule, 30min, 50, 400}, {schedule, 90min, 50, 325},
        {schedule, 2h, 50, 250},      {schedule, 2h, 150, 300},   {schedule, 2h, 0, 201},
        {schedule, 2h + 1ns, 50, {}}, {schedule, -1min, 50, {}},  {late, 9min, 50, {}},
        {late, 70min, 50, 400},       {late, 100min, 50, 325},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(c.schedule.At(c.offset, c.brightness), c.want) << c.offset / 1min << " min";
    }
}

}  // namespace
}  // namespace tarnwel::adaptive
