#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// All errors here are texts for the user.
namespace tarnwel::reolink::setup {

struct WiFi {
    std::string SSID;
    std::string Password;  // empty for an open network

    // Checks the limits of Wi-Fi itself, not the camera's.
    Result<void> Check() const;
};

// The text of the code that a camera reads from a screen. `number` is the four digits on the
// camera, or empty.
Result<std::string> WiFiQR(const WiFi& wifi, std::string_view number = "");

}  // namespace tarnwel::reolink::setup
