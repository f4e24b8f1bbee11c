#pragma once

#include "internal/ui/pages/frame.h"

// The page "Settings": the settings in force and the saved ones, the device files and the saved
// accounts.
namespace tarnwel::ui::pages {

http::Response SettingsPage(Frame& frame, Visit& visit);
http::Response SettingsPost(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
