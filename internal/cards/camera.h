#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/bytes.h"
#include "base/context.h"
#include "base/error.h"
#include "internal/cards/integration.h"

// The settings that a camera keeps, and turning the camera. The functions are called on the page's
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
    std::string Group;  // the heading above it
    std::string Label;
    std::string Help;
    Control Kind = Control::Check;
    int Min = 0;
    int Max = 0;
    std::vector<Option> Choices;
    std::string Value;
};

// The settings that the person has changed: key and new value.
using CameraValues = std::map<std::string, std::string, std::less<>>;

// When a camera fails halfway, the page shows both the settings and the problems.
struct CameraAnswer {
    std::vector<CameraSetting> Settings;  // as the camera has them now
    std::vector<std::string> Problems;    // a line for each change that the camera refused
    std::optional<Error> Failure;
};

struct CameraView {
    int ID = 0;  // from 1
    std::string Name;
};

struct CameraLook {
    Bytes Picture;  // JPEG; empty when there is none, as during a live view
    std::vector<CameraView> Views;
    bool Fixed = false;  // it can't turn
    std::optional<Error> Failure;
};

enum class Direction : uint8_t { Left, Right, Up, Down };
enum class Stride : uint8_t { Small, Medium, Large };  // how far one press turns it

// A camera that keeps settings of its own. Some can turn, too.
struct Camera {
    std::string Key;  // in the form of DeviceRef::Key
    std::string Name;
    std::function<CameraAnswer(const Context&)> Read;
    // Writes the values that differ from the camera's, and runs the actions.
    std::function<CameraAnswer(const Context&, const CameraValues&)> Write;

    // All four, or none.
    std::function<CameraLook(const Context&)> Look;
    std::function<CameraLook(const Context&, Direction, Stride)> Turn;
    std::function<CameraLook(const Context&, int view)> GoTo;
    std::function<CameraLook(const Context&, const std::string& name)> Save;
};

}  // namespace tarnwel::cards
