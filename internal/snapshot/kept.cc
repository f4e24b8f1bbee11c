#include <algorithm>
#include <array>

#include "base/text.h"
#include "internal/snapshot/snapshot.h"

namespace tarnwel::snapshot {

namespace {

// Device names on other systems, even with an extension.
bool isDevice(std::string_view component) {
    auto name = LowerCase(component.substr(0, component.find('.')));
    constexpr std::array devices{"aux", "con", "nul", "prn", "clock$", "conin$", "conout$"};
    if (std::find(devices.begin(), devices.end(), name) != devices.end()) return true;
    if (!name.starts_with("com") && !name.starts_with("lpt")) return false;
    for (const std::string_view port : {"com", "lpt"}) {
        if (name.starts_with(port)) name.erase(0, port.size());
    }
    return std::string_view("123456789¹²³").find(name) != std::string_view::npos;
}

bool isValidName(std::string_view component) {
    const auto isControl = [](char c) { return static_cast<uint8_t>(c) < 0x20 || c == 0x7F; };
    return !component.empty() && component.size() <= 255 && component.front() != '.' &&
           component.back() != '.' && component.back() != ' ' &&
           std::none_of(component.begin(), component.end(), isControl);
}

// Whether all names are valid on every system. A child bridge's folder has the name that a person
// chose: "Aux" must not lose its pairing.
bool arePortable(const std::vector<std::string_view>& parts) {
    for (size_t i = 0; i < parts.size(); i++) {
        const bool isChild = i == 2 && parts[0] == "bridge" && parts[1] == "bridges";
        if (!isValidName(parts[i]) || (!isChild && isDevice(parts[i]))) return false;
    }
    return true;
}

// At most three levels deep, except for the state of cameras and child bridges.
bool isAtKnownDepth(const std::vector<std::string_view>& parts) {
    if (parts.size() <= 3) return true;
    return parts.size() == 4 && parts[0] == "bridge" &&
           (parts[1] == "accessories" || parts[1] == "bridges") &&
           (parts[3] == "hap.json" || parts[3] == "bridge.json" || parts[3] == "choices.json");
}

}  // namespace

bool Kept(std::string_view path) {
    if (path.size() > 767 || !IsUtf8(path) || !path.ends_with(".json")) return false;
    if (path.find_first_of("\\:<>\"|?*") != path.npos) return false;
    if (SameIgnoringCase(path, "ui.json")) return false;  // belongs to this installation
    const auto parts = Split(path, '/');
    const auto top = LowerCase(parts[0]);
    return isAtKnownDepth(parts) && arePortable(parts) && top != "restore" &&
           top != "before-restore";
}

}  // namespace tarnwel::snapshot
