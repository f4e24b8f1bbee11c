#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/bytes.h"

// When the clocks of a zone change, from the parts of a TZif file (RFC 8536). Times are seconds
// since 1970.

namespace tarnwel::zone {

int64_t daysFromCivil(int year, int month, int day);  // since 1970; days and months may carry over

// What the clocks show between two changes.
struct period {
    int32_t offset = 0;  // seconds east of UTC
    std::string abbreviation = "UTC";
};

// The day and time of a yearly change, "M3.2.0/2": Sunday in the second week of March at 2:00.
struct yearly {
    enum class Form : uint8_t { Week, DayOfYear, DayWithoutLeap };  // M3.2.0, 59, J60

    int64_t in(int year) const;  // by the clocks before the change, as if they showed UTC

    Form form = Form::Week;
    int month = 0;
    int week = 0;
    int day = 0;
    int32_t time = 2 * 3600;
};

// The rule after the last change in a file, such as "CET-1CEST,M3.5.0,M10.5.0/3".
struct rule {
    static std::optional<rule> Parse(std::string_view text);

    const period& at(int64_t time) const;

    period standard;
    std::optional<period> summer;
    yearly start;  // of summer time
    yearly end;
};

struct history {
    static std::optional<history> Parse(ByteView file);

    const period& at(int64_t time) const;

    std::vector<period> periods = {{}};
    std::vector<int64_t> changes;  // in order
    std::vector<uint8_t> next;     // the period that each change begins
    std::optional<rule> afterwards;
};

// The present name of a zone that the system's "tzdata.zi" lists under a former one; or "". Its
// line for "US/Pacific" is "L America/Los_Angeles US/Pacific".
std::string_view presentName(std::string_view tzdata, std::string_view former);

}  // namespace tarnwel::zone
