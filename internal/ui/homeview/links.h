#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "internal/cards/device.h"
#include "internal/ui/config.h"

namespace tarnwel::ui::homeview {

std::string CameraPath(std::string_view key);  // the path of its page

// Finds this program's own settings page for a device. It knows only the devices and cameras that
// existed when it was made, so make a new one for each page that is drawn.
class SettingsLinks {
public:
    explicit SettingsLinks(const Config& config);  // which must outlive it

    // The page's path, or "". A device without a key is found by its name, maker and model, unless
    // several devices match.
    std::string For(const cards::DeviceRef& device) const;

private:
    // An empty part matches anything.
    struct likeness {
        std::string Name;
        std::string Maker;
        std::string Model;
        auto operator<=>(const likeness&) const = default;
    };
    static std::vector<likeness> likenessesOf(const cards::DeviceRef& device);

    std::string devicePage(const cards::DeviceRef& device) const;

    const Config& config;
    std::map<std::string, std::string> byKey;
    std::map<likeness, std::string> byLikeness;  // "" if several devices match
    std::map<std::string, std::string> cameras;  // by name; "" if several cameras have it
    std::set<std::string> pages = {"/settings"};
};

}  // namespace tarnwel::ui::homeview
