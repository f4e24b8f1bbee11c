#pragma once

#include <set>
#include <string>
#include <string_view>

#include "base/result.h"
#include "internal/ui/demo/maker.h"

// Makes a static page of one that the server drew. It is meant for our own markup, in which every
// value is escaped, and no parser of HTML in general.
namespace tarnwel::ui::demo {

// Where the export keeps the page of an address: "/files/matter-json/", "/range-1h/".
std::string folderOf(std::string_view address);

struct staticSite {
    std::string Base;
    std::set<std::string> Folders;  // of all its pages
    demo::Maker Maker;

    // Without scripts and htmx, with forms that send nothing, and with links that stay in the site:
    // one to a page that it lacks leads to the dashboard.
    Result<std::string> Rewrite(std::string_view page, const std::string& folder) const;
};

// The page with `inner` as the content of <div id="…" …>; unchanged when there is no such element.
std::string fillDiv(std::string page, std::string_view id, std::string_view inner);

}  // namespace tarnwel::ui::demo
