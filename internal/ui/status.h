#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "internal/cards/device.h"
#include "internal/health/status.h"

// What the program tells the web page about itself.
namespace tarnwel::ui {

// A Matter fabric that the helper belongs to.
struct Fabric {
    int Index = 0;
    uint16_t VendorID = 0;
    std::string Label;
};

using Device = cards::DeviceRef;

// A camera that is paired separately.
struct Camera {
    std::string Key;
    std::string Name;
    bool Paired = false;
};

// A child bridge.
struct Child {
    std::string Name;
    bool Paired = false;
    std::vector<Device> Devices;
};

struct BridgeStatus {
    int Port = 0;
    bool Paired = false;
    std::vector<Device> Devices;
    std::vector<Camera> Cameras;
    std::vector<Child> Children;
    std::vector<health::Status> Drivers;
};

struct Status {
    std::string Interface;
    std::vector<std::string> Addrs;
    int Port = 0;          // Matter's
    std::string TimeZone;  // for people
    std::vector<Fabric> Fabrics;
    std::string Unsaved;                 // why changes can't be saved now; "" if they can
    std::string API;                     // where the settings API listens; "" if it is off
    std::optional<BridgeStatus> Bridge;  // none: the HomeKit bridge is off
    std::string BridgeFault;  // why it or its main server isn't running although it is on
};

// The code that a person types or scans in a home app to pair.
struct SetupCode {
    std::string Manual;
    std::string QR;
};

// The code of a camera or a child bridge.
struct CameraCode {
    std::string Name;
    std::string Text;  // of the QR code
    bool Paired = false;
    bool Bridge = false;
};

// The content of the web page's update card.
struct UpdateInfo {
    std::string Current;
    std::string Latest;  // "" before the first answer
    bool Newer = false;
    WallTime Checked;  // WallTime{} before the first check
    std::string Err;   // why the last check failed, as a whole sentence

    // How to update: with a button on the page, or by steps for a person.
    bool Button = false;
    std::string Steps;
    std::string Command;
};

}  // namespace tarnwel::ui
