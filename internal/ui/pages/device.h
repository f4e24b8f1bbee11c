#pragma once

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The settings page of one bridged device: facts, a form over its saved record, and for some
// cameras the settings that are stored in them. The device's key is one segment of the path.
http::Response DevicePage(Frame& frame, Visit& visit);
http::Response DevicePost(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
