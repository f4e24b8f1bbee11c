#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "base/clock.h"

namespace tarnwel::health {

inline constexpr int FailsUntilNoResponse = 3;

enum class State : uint8_t {
    Starting,
    OK,
    Failing,     // the last poll failed, or the last two
    NoResponse,  // three or more did, and Home shows that
    Crashed,
    Stopped,  // the loop returned before its first report
};

std::string_view Text(State state);  // "no response"

// How one device or account is doing: a row on the web page.
struct Status {
    std::string Name;
    std::string Kind;  // the driver's word
    health::State State = State::Starting;
    int Devices = 0;  // accessories
    WallTime Since;   // when its loop last started
    WallTime LastOK;
    WallTime LastFail;
    std::string Err;  // of the last poll, in one line
    int Fails = 0;    // polls in a row
    int Panics = 0;   // crashes of the loop
    int Restarts = 0;
    bool Restart = false;   // it has a loop that can be restarted
    std::string PanicText;  // of the last crash, in one line
};

}  // namespace tarnwel::health
