#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/result.h"
#include "internal/ui/demo/maker.h"

// Turns a page that the server drew into a static one. It reads only our own markup, in which every
// value is escaped; it is no general HTML parser.
namespace tarnwel::ui::demo {

// Where the export keeps the page of an address: "/files/matter-json/", "/range-1h/".
std::string folderOf(std::string_view address);

struct staticSite {
    std::string Base;
    std::set<std::string> Folders;  // of all its pages
    demo::Maker Maker;

    // Removes scripts and htmx, makes forms send nothing, and keeps links within the site: a link
    // to a page that the site lacks leads to the dashboard.
    Result<std::string> Rewrite(std::string_view page, const std::string& folder) const;
};

// The page with `inner` as the content of <div id="…" …>; unchanged if there is no such element.
std::string fillDiv(std::string page, std::string_view id, std::string_view inner);

}  // namespace tarnwel::ui::demo
