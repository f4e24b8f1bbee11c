#pragma once

#include <string>
#include <vector>

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// A camera's page: the settings that are kept in it, and where it looks. The camera is asked only
// at the press of a button, since that wakes it.
http::Response CameraPage(Frame& frame, Visit& visit);
http::Response CameraRead(Frame& frame, Visit& visit);
http::Response CameraWrite(Frame& frame, Visit& visit);
http::Response CameraPanAndTilt(Frame& frame, Visit& visit);

std::vector<std::string> CameraNames(const Config& config);  // of those that have a page
std::string CameraPath(size_t camera);

}  // namespace tarnwel::ui::pages
