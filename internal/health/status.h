#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/clock.h"

namespace tarnwel::health {

inline constexpr int FailsUntilNoResponse = 3;

enum class State : uint8_t {
    Starting,
    OK,
    Failing,     // the last one or two polls failed
    NoResponse,  // the last three or more polls failed, and Home shows it
    Crashed,
    Stopped,  // the loop returned before its first report
};

std::string_view Text(State state);  // "no response"

// The state of one device or account: a row on the web page.
struct Status {
    std::string Name;
    std::string Kind;  // the driver's name for it
    health::State State = State::Starting;
    int Devices = 0;  // accessories
    WallTime Since;   // when its loop last started
    WallTime LastOK;
    WallTime LastFail;
    std::string Err;  // the last poll's error, in one line
    // The address that didn't answer, if Err says no more than that; "" if it isn't known.
    std::optional<std::string> Silent;
    int Fails = 0;   // failed polls in a row
    int Panics = 0;  // crashes of the loop
    int Restarts = 0;
    bool Restart = false;   // it has a loop that can be restarted
    std::string PanicText;  // the last crash, in one line
};

}  // namespace tarnwel::health
