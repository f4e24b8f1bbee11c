/*
 * Fills lookup tables from the configured devices, cameras and files once, in the constructor, and
 * answers every later question from them. A device with a key is looked up by that key alone. One
 * without is tried by likeness, from the closest form to the loosest, and then as a camera by its
 * name. Whatever remains goes to the configured SettingsPage, whose answer counts only if it is
 * among the known pages.
 */
#include "internal/ui/homeview/links.h"

#include "base/text.h"
#include "platform/http/message.h"

namespace tarnwel::ui::homeview {
namespace {

// Names are stored and searched in this form, so " Lamp " and "lamp" are equal.
std::string folded(std::string_view text) { return LowerCaseUtf8(Trim(text)); }

}  // namespace

std::string CameraPath(std::string_view key) { return "/camera/" + http::EscapePath(key); }

// The closest match first. The last one finds a device that was renamed in the home.
std::vector<SettingsLinks::likeness> SettingsLinks::likenessesOf(const cards::DeviceRef& device) {
    const auto name = folded(device.Name);
    const auto maker = folded(device.Maker);
    const auto model = folded(device.Model);
    if (model.empty()) return {{name, maker, ""}};
    if (name.empty()) return {{"", maker, model}, {"", maker, ""}};
    // Listed devices are stored under these same forms, and an empty part is compared literally. A
    // search without a model succeeds only because the listing also stored {name, maker, ""}.
    return {{name, maker, model}, {name, maker, ""}, {"", maker, model}};
}

SettingsLinks::SettingsLinks(const Config& config) : config(config) {
    if (config.Devices && config.Devices->List) {
        for (const auto& device : config.Devices->List()) {
            const auto path = "/device/" + http::EscapePath(device.Key);
            byKey[device.Key] = path;
            for (const auto& like : likenessesOf(device)) {
                // An entry that was emptied stays empty, since a third device's path differs from
                // "" too.
                const auto [entry, first] = byLikeness.emplace(like, path);
                // Two accounts may list the same device.
                if (!first && entry->second != path) entry->second.clear();
            }
        }
    }
    for (const auto& camera : config.Cameras) {
        // Runs after the devices, so a camera replaces a device that has the same key.
        const auto path = byKey[camera.Key] = CameraPath(camera.Key);
        const auto [entry, first] = cameras.emplace(folded(camera.Name), path);
        if (!first) entry->second.clear();
    }
    for (const auto& file : config.Files) pages.insert("/files/" + file.Name);
}

std::string SettingsLinks::devicePage(const cards::DeviceRef& device) const {
    // An unknown key ends the search, because a likeness could lead to another device's page.
    if (!device.Key.empty()) {
        const auto found = byKey.find(device.Key);
        return found == byKey.end() ? "" : found->second;
    }
    for (const auto& like : likenessesOf(device)) {
        const auto found = byLikeness.find(like);
        if (found != byLikeness.end() && !found->second.empty()) return found->second;
    }
    return "";
}

std::string SettingsLinks::For(const cards::DeviceRef& device) const {
    if (auto path = devicePage(device); !path.empty()) return path;
    const auto camera = device.Key.empty() ? cameras.find(folded(device.Name)) : cameras.end();
    if (camera != cameras.end() && !camera->second.empty()) return camera->second;
    if (!config.SettingsPage) return "";
    const auto path = config.SettingsPage(device.Maker, device.Model);
    return pages.contains(path) ? path : "";
}

}  // namespace tarnwel::ui::homeview
