#pragma once

#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {

// The page "Devices": the bridge's devices, the saved accounts, and what is on the network.
http::Response DevicesPage(Frame& frame, Visit& visit);
http::Response DiscoveredPart(Frame& frame, Visit& visit);
http::Response DiscoverPost(Frame& frame, Visit& visit);

}  // namespace tarnwel::ui::pages
