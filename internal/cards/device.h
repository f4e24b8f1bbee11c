#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "internal/cards/camera.h"
#include "internal/cards/form.h"
#include "platform/json/value.h"

// The settings page of one bridged device.
namespace tarnwel::cards {

struct DeviceRef {
    std::string Key;  // the driver's name, a colon and the device's own identity
    std::string Name;
    std::string Maker;
    std::string Model;
    std::optional<bool> Answers = {};  // of a bridged device; none until it is known
};

struct Fact {
    std::string Label;
    std::string Value;
};

struct DevicePage {
    std::string Name;
    std::string Maker;
    std::string What;                     // a short description
    std::vector<Fact> Facts;              // shown above the form
    std::optional<cards::Form> Form;      // none: nothing can be changed
    json::Value Values;                   // the object that the form edits
    std::string Add;                      // the card that signs in to its account again, if any
    std::optional<cards::Camera> Camera;  // if it keeps settings of its own
};

// Any function may be missing. They are called on the page's threads, several at once.
struct DeviceSettings {
    std::function<std::vector<DeviceRef>()> List;
    std::function<std::optional<DevicePage>(const std::string& key)> Page;
    // Stores the edited Values. The page shows a failure.
    std::function<Result<void>(const std::string& key, const json::Value& values)> Save;
};

}  // namespace tarnwel::cards
