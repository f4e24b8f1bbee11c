#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/ui/pages/frame.h"

// What the latest scan found on the network, grouped by what a person can do next.
namespace tarnwel::ui::pages {

struct FoundDevice {
    discover::Entry Entry;
    const cards::Integration* Card = nullptr;  // the first card in Config that can add it
};

// Each list keeps the scan's order.
struct DiscoveredView {
    WallTime At;  // zero before the first scan has ended
    bool Running = false;
    std::vector<FoundDevice> Found;
    std::vector<discover::Entry> Direct;  // a home app can pair these directly
    std::vector<discover::Entry> Ours;    // the helper bridges these already
    std::vector<discover::Entry> Rest;
    int Own = 0;  // this program's own bridges, which are in no list
};

// None while discovery is off.
std::optional<DiscoveredView> GroupDiscovered(const Config& config);

// The block with all lists. It redraws itself while a scan runs.
Markup DiscoveredBlock(const std::optional<DiscoveredView>& view, WallTime now);

// Its pieces, for the page "Add a device".
std::string NameOf(const discover::Entry& entry);
Markup MakerOf(const FoundDevice& found);
Markup AddLink(const FoundDevice& found, std::string_view label);
Markup DirectTable(const std::vector<discover::Entry>& devices);

}  // namespace tarnwel::ui::pages
