#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/clock.h"
#include "base/context.h"
#include "base/result.h"
#include "internal/cards/integration.h"

// Settings that are kept in a camera, and turning it. The functions are called on the page's
// threads, several at once, with a context that has a deadline.
namespace tarnwel::cards {

enum class Control : uint8_t {
    Check,   // "0" or "1"
    Action,  // done once when posted as "1", such as setting the clock
    Choice,  // one of Choices
    Number,  // a whole number from Min to Max
};

struct CameraSetting {
    std::string Key;
    std::string Group;  // the heading that it stands under
    std::string Label;
    std::string Help;
    Control Kind = Control::Check;
    int Min = 0;
    int Max = 0;
    std::vector<Option> Choices;
    std::string Value;
};

// The wanted value of each setting, by its key.
using CameraValues = std::map<std::string, std::string, std::less<>>;

struct CameraWritten {
    std::vector<CameraSetting> Settings;  // as the camera has them now
    std::vector<std::string> Problems;    // a line for each that it didn't take
};

struct CameraView {
    int ID = 0;  // from 1
    std::string Name;
};

struct CameraLook {
    Bytes Picture;  // JPEG; empty when there is none, as during a live view
    std::vector<CameraView> Views;
    bool Fixed = false;  // it can't turn
};

// The cameras of one driver. `camera` is a place in Names, from 0.
struct CameraSettings {
    std::function<std::vector<std::string>()> Names;
    std::function<Result<std::vector<CameraSetting>>(const Context&, size_t camera)> Read;
    // Writes the values that differ from the camera's, and runs the actions. `now` is for its clock.
    std::function<Result<CameraWritten>(const Context&, size_t camera, const CameraValues&,
                                        WallTime now)>
        Write;

    // All four, or none.
    std::function<Result<CameraLook>(const Context&, size_t camera)> Look;
    std::function<Result<CameraLook>(const Context&, size_t camera, const std::string& direction,
                                     int step)>
        Turn;
    std::function<Result<CameraLook>(const Context&, size_t camera, int view)> GoTo;
    std::function<Result<CameraLook>(const Context&, size_t camera, const std::string& name)> Save;
};

}  // namespace tarnwel::cards
