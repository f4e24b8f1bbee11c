#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "internal/cards/camera.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

inline constexpr auto CameraTimeout = std::chrono::seconds(90);  // a battery camera has to wake

// The block "camera-settings" of a camera's or a device's page. If the camera fails, the block says
// so, and the request still succeeds.
struct CameraSettingsBlock {
    const ui::Config& Config;
    std::string Name;  // for the log
    std::string Path;  // where its form posts; reading is at Path + "/read"

    // The block as the page first shows it: a button that asks the camera.
    Markup Unread(const look::Button& button, std::string_view busyNote) const;

    http::Response Read(Visit& visit,
                        const std::function<cards::CameraAnswer(const Context&)>& read) const;
    http::Response Write(
        Visit& visit,
        const std::function<cards::CameraAnswer(const Context&, const cards::CameraValues&)>& write)
        const;
};

// After an answer, ToTop scrolls up to the notice: in a long form that is far from the button.
enum class Scroll : uint8_t { Stay, ToTop };

// A form whose answer replaces the content of the element `target`. While it waits, its buttons are
// disabled, and other forms in that element are ignored.
Markup CameraForm(std::string_view path, std::string_view target, const Markup& content,
                  Scroll scroll = Scroll::Stay);
Markup TryAgain(std::string_view path, std::string_view target);

}  // namespace tarnwel::ui::pages
