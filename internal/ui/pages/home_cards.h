#pragma once

#include "internal/home/state.h"
#include "internal/ui/homeview/view.h"
#include "internal/ui/pages/frame.h"
#include "internal/ui/pages/redraw.h"

namespace tarnwel::ui::pages {

// The tiles, the graphs and the rooms of a view that has a home. With a week of history that is
// megabytes, so each piece is appended to the page directly and not copied from block to block.
void appendHome(Elements& elements, const home::View& view, homeview::Windows& windows,
                const Config& config);

}  // namespace tarnwel::ui::pages
