#include "base/time_text.h"

#include <gtest/gtest.h>

#include "base/text.h"

namespace tarnwel {
namespace {

using namespace std::chrono_literals;

TEST(DurationText, BothWays) {
    const struct {
        Duration time;
        const char* text;
    } cases[] = {
        {0s, "0s"},
        {45s, "45s"},
        {125s, "2m5s"},
        {1h, "1h0m0s"},
        {1h + 2min + 3s, "1h2m3s"},
        {100h + 500ms, "100h0m0.5s"},
        {1500ms, "1.5s"},
        {1000000001ns, "1.000000001s"},
        {250ms, "250ms"},
        {2500us, "2.5ms"},
        {10001ns, "10.001µs"},
        {7ns, "7ns"},
        {-90s, "-1m30s"},
        {Duration::max(), "2562047h47m16.854775807s"},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(DurationText(c.time), c.text);
        EXPECT_EQ(ParseDuration(c.text), c.time) << c.text;
    }
    EXPECT_EQ(DurationText(Duration::min()), "-2562047h47m16.854775808s");
}

TEST(ParseDuration, WhatPeopleWrite) {
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {"1.5h", "1h30m0s"},
        {"0.1s", "100ms"},
        {".5m", "30s"},
        {"1h30m", "1h30m0s"},
        {"90m", "1h30m0s"},
        {"+5us", "5µs"},
        {"1s1s", "2s"},
        {"0", "0s"},
        {"-1.5h", "-1h30m0s"},
        {"1.23456789012s", "1.23456789s"},
        {"", "no"},
        {"5", "no"},
        {"s", "no"},
        {".s", "no"},
        {"-", "no"},
        {"1 s", "no"},
        {"1d", "no"},
        {"1e3s", "no"},
        {"--1s", "no"},
        {"2562048h", "no"},
        {"9223372036854775808ns", "no"},
        {"99999999999999999999h", "no"},
    };
    for (const auto& c : cases) {
        const auto read = ParseDuration(c.text);
        EXPECT_EQ(read ? DurationText(*read) : "no", c.want) << c.text;
    }
}

// 1792266108 is 2026-10-17 19:41:48 UTC, as date(1) says.
TEST(TimeText, OffsetAndFraction) {
    const WallTime time(1792266108s);
    EXPECT_EQ(TimeText(time), "2026-10-17T19:41:48Z");
    EXPECT_EQ(TimeText(time + 250ms, 2h), "2026-10-17T21:41:48.25+02:00");
    EXPECT_EQ(TimeText(time + 1ns, -(7h + 30min)), "2026-10-17T12:11:48.000000001-07:30");
    EXPECT_EQ(TimeText(WallTime(-1ns)), "1969-12-31T23:59:59.999999999Z");
    EXPECT_EQ(TimeText(WallTime{}), "0001-01-01T00:00:00Z");
}

TEST(ParseTime, Rfc3339) {
    const struct {
        const char* text;
        const char* want;
    } cases[] = {
        {"2026-10-17T19:41:48Z", "2026-10-17T19:41:48Z"},
        {"2026-10-17T21:41:48.25+02:00", "2026-10-17T19:41:48.25Z"},
        {"2026-12-31t23:30:00.1234567891-01:00", "2027-01-01T00:30:00.123456789Z"},
        {"2024-02-29T00:00:00Z", "2024-02-29T00:00:00Z"},
        {"2016-12-31T23:59:60Z", "2017-01-01T00:00:00Z"},
        {"0001-01-01T00:00:00Z", "0001-01-01T00:00:00Z"},
        {"9999-12-31T23:59:59Z", "2262-04-11T23:47:16.854775807Z"},
        {"1000-01-01T00:00:00Z", "1677-09-21T00:12:43.145224192Z"},
        {"2026-02-29T00:00:00Z", "no"},
        {"2026-13-01T00:00:00Z", "no"},
        {"2026-00-10T00:00:00Z", "no"},
        {"2026-10-17T24:00:00Z", "no"},
        {"2026-10-17T19:60:48Z", "no"},
        {"2026-10-17T19:41:48", "no"},
        {"2026-10-17T19:41:48.Z", "no"},
        {"2026-10-17T19:41:48+0200", "no"},
        {"2026-10-17T19:41:48Z ", "no"},
        {"2026-10-17 19:41:48Z", "no"},
        {"26-10-17T19:41:48Z", "no"},
        {"2026-10-1", "no"},
        {"", "no"},
    };
    for (const auto& c : cases) {
        const auto read = ParseTime(c.text);
        EXPECT_EQ(read ? TimeText(*read) : "no", c.want) << c.text;
    }
}

}  // namespace
}  // namespace tarnwel
