#pragma once

#include <vector>

#include "internal/ui/pages/frame.h"

// The program's log: shown, followed as it grows, and downloaded.
namespace tarnwel::ui::pages {

http::Response LogsPage(Frame& frame, Visit& visit);
http::Response LogsPart(Frame& frame, Visit& visit);  // the lines that a page doesn't have yet
http::Response LogsText(Frame& frame, Visit& visit);

// The content of a <div class="log">. The lines' times are in `zone`, like all others on the page.
Markup LogLines(const std::vector<Line>& lines, const zone::Zone& zone);

}  // namespace tarnwel::ui::pages
