#pragma once

#include <map>
#include <set>
#include <string>
#include <vector>

#include "internal/cards/device.h"
#include "internal/ui/config.h"

namespace tarnwel::ui::homeview {

std::string CameraPath(std::string_view key);  // of its page

// Finds this program's own settings page for a device. It knows the devices and cameras that there
// were when it was made: make one for each page that is drawn.
class SettingsLinks {
public:
    explicit SettingsLinks(const Config& config);  // which must outlive it

    // The page's path, or "". A device without a key is told by its name, maker and model, but
    // never where these fit several.
    std::string For(const cards::DeviceRef& device) const;

private:
    // A part that is left empty counts for any.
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
    std::map<likeness, std::string> byLikeness;  // "": it fits several
    std::map<std::string, std::string> cameras;  // by name; "": several have it
    std::set<std::string> pages = {"/settings"};
};

}  // namespace tarnwel::ui::homeview
