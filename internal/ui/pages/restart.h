#pragma once

#include "internal/ui/pages/frame.h"

// Restarting and updating the program. The page that asked for it polls until an answer comes with
// another Frame::Boot than its own: that is the new run.
namespace tarnwel::ui::pages {

http::Response RestartPost(Frame& frame, Visit& visit);
http::Response RestartWait(Frame& frame, Visit& visit);

http::Response UpdateCheck(Frame& frame, Visit& visit);
http::Response UpdatePost(Frame& frame, Visit& visit);
Markup UpdateCard(const Frame& frame);  // empty where nobody looks for updates

}  // namespace tarnwel::ui::pages
