#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/home/snapshot.h"
#include "internal/ui/homeview/controls.h"

namespace tarnwel::ui::homeview {

// One answer to "is everything all right?".
struct Tile {
    std::string Label;
    std::string Value;
    std::string Sub;
    homeview::Tone Tone = Tone::Plain;
    std::optional<int> Ring;  // in percent
    std::string_view Icon;    // if it has no ring
};

// The tiles that this home has data for, the most urgent first.
std::vector<Tile> TilesOf(const home::Snapshot& home);

}  // namespace tarnwel::ui::homeview
