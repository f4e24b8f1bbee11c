#pragma once

#include <cstdint>

#include "matter/cluster/color_control.h"

namespace tarnwel::cluster {

enum ColorCommand : uint32_t {
    MoveToHue = 0x00,
    MoveHue = 0x01,
    StepHue = 0x02,
    MoveToSaturation = 0x03,
    MoveSaturation = 0x04,
    StepSaturation = 0x05,
    MoveToHueAndSaturation = 0x06,
    MoveToColor = 0x07,
    MoveColor = 0x08,
    StepColor = 0x09,
    MoveToColorTemperature = 0x0A,
    StopMoveStep = 0x47,
    MoveColorTemperature = 0x4B,
    StepColorTemperature = 0x4C,
};

// Holds the fields of any colour command; those that it doesn't have are 0.
struct ColorControl::command {
    uint32_t id = 0;
    int64_t mode = 0;       // of a move or step: 0 stop, 1 up, 3 down
    int64_t direction = 0;  // 0 the shorter way, 1 the longer, 2 up, 3 down
    int64_t amount = 0;     // the rate of a move, the size of a step
    int64_t hue = 0;        // the targets
    int64_t sat = 0;
    int64_t mireds = 0;
    int64_t x = 0;  // the rate in MoveColor, the size in StepColor
    int64_t y = 0;
    int64_t time = 0;  // tenths of a second
    int64_t min = 0;   // mireds
    int64_t max = 0;
    uint8_t optionsMask = 0;
    uint8_t optionsOverride = 0;

    Duration Time() const { return time * std::chrono::milliseconds(100); }
    bool inRange() const;
    bool makesSense() const;
};

}  // namespace tarnwel::cluster
