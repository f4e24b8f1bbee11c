#pragma once

#include <optional>
#include <string_view>

#include "internal/cards/camera.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

inline constexpr auto CameraTimeout = std::chrono::seconds(90);  // a battery camera has to wake

// The camera that the visit's path names.
std::optional<cards::Camera> CameraOf(const Config& config, const Visit& visit);

// The block "camera-settings" of a camera's or a device's page, as the page first shows it: a
// button that asks the camera. These handlers answer the block's requests. If the camera fails, the
// block says so, and the request still succeeds.
Markup UnreadSettings(const cards::Camera& camera, const look::Button& button,
                      std::string_view busyNote);
http::Response CameraRead(Frame& frame, Visit& visit);
http::Response CameraWrite(Frame& frame, Visit& visit);

// After an answer, ToTop scrolls up to the notice: in a long form that is far from the button.
enum class Scroll : uint8_t { Stay, ToTop };

// A form whose answer replaces the content of the element `target`. While it waits, its buttons are
// disabled, and other forms in that element are ignored.
Markup CameraForm(std::string_view path, std::string_view target, const Markup& content,
                  Scroll scroll = Scroll::Stay);
Markup TryAgain(std::string_view path, std::string_view target);

}  // namespace tarnwel::ui::pages
