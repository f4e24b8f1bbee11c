#pragma once

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// A camera's page: the settings that are stored in the camera, and where it looks. The page asks
// the camera only when a person presses a button, since that wakes it.
http::Response CameraPage(Frame& frame, Visit& visit);
http::Response CameraPanAndTilt(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
