#pragma once

#include <string>
#include <vector>

#include "base/clock.h"
#include "base/join.h"
#include "base/text.h"

// For tests: answers of the weather service.
namespace tarnwel::helper {

inline std::string jsonList(const std::vector<std::string>& items) {
    return '[' + JoinTexts(items, ",") + ']';
}

// A forecast in the service's JSON format: from the hour before `now`, 10 °C and dry.
struct forecastAnswer {
    forecastAnswer(WallTime now, size_t hours)
        : Time(UnixSeconds(now)), Celsius(hours, "10.0"), Rain(hours, "0.00"), Percent(hours, "0") {
        for (size_t i = 0; i < hours; i++) {
            Times.push_back(std::to_string((Time / 3600 + static_cast<int64_t>(i) - 1) * 3600));
        }
    }

    std::string Text() const {
        return Format(
            R"({{"elevation":519,"current":{{"time":{},"temperature_2m":{}}},"hourly":{{"time":{},)"
            R"("temperature_2m":{},"precipitation":{},"precipitation_probability":{}}}}})",
            Time, Now, jsonList(Times), jsonList(Celsius), jsonList(Rain), jsonList(Percent));
    }

    int64_t Time;
    std::string Now = "20.5";
    std::vector<std::string> Times;
    std::vector<std::string> Celsius;
    std::vector<std::string> Rain;
    std::vector<std::string> Percent;
};

}  // namespace tarnwel::helper
