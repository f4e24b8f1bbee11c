#pragma once

#include <string>
#include <string_view>

#include "internal/ui/pages/frame.h"

// The setup codes, and who has paired. No page contains a code. Each code has a button that fetches
// it, and the log says to whom it was shown.
namespace tarnwel::ui::pages {

http::Response PairPage(Frame& frame, Visit& visit);
http::Response PairReveal(Frame& frame, Visit& visit);
http::Response PairedPart(Frame& frame, Visit& visit);

// Buttons for the codes of everything that isn't paired yet, and the pairings as they change.
Markup PairingForWizard(const Frame& frame);

// A button that fetches a code, and the place on the page where the code appears. `which` is
// "matter", "bridge" or "cameras".
Markup CodeButton(std::string_view which, const look::Button& button, const Markup& fields = {});
Markup CodePlace(std::string_view which);

std::string FabricText(const Fabric& fabric);  // Apple Home, “its label”
std::string FabricLine(const Fabric& fabric);  // "Fabric 1: " and that
std::string FabricCount(size_t count);         // "2 Matter fabrics"

}  // namespace tarnwel::ui::pages
