#pragma once

#include "internal/ui/pages/frame.h"

// Restarting and updating the program. The page that asked for it polls until an answer has another
// Frame::Boot than its own: then the new run has started.
namespace tarnwel::ui::pages {

http::Response RestartPost(Frame& frame, Visit& visit);
http::Response RestartWait(Frame& frame, Visit& visit);

http::Response UpdateCheck(Frame& frame, Visit& visit);
http::Response UpdatePost(Frame& frame, Visit& visit);
Markup UpdateCard(const Frame& frame);  // empty if the program can't check for updates

}  // namespace tarnwel::ui::pages
