#pragma once

#include <string>
#include <string_view>

#include "base/result.h"

// The errors here are for the user, as they stand.
namespace tarnwel::reolink::setup {

struct WiFi {
    std::string SSID;
    std::string Password;  // empty for an open network

    // Against the limits of Wi-Fi itself.
    Result<void> Check() const;
};

// The text of the code that a camera reads from a screen. `number` is the four digits on the
// camera, or empty.
Result<std::string> WiFiQR(const WiFi& wifi, std::string_view number = "");

}  // namespace tarnwel::reolink::setup
