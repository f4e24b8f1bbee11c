#pragma once

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/html/html.h"

// Turns a page that the server drew into a static one. It reads only our own markup, in which every
// value is escaped; it is no general HTML parser.
namespace tarnwel::ui::demo {

// Who publishes the demo. An empty field gets no link.
struct Maker {
    std::string Site;     // the site that serves the demo: "https://example.com"
    std::string Product;  // the page about the helper
    std::vector<std::string> Pages;

    html::Markup Banner() const;                     // for the top of every page
    html::Markup Head(std::string_view path) const;  // for the head of the page at that path
};

Maker OwnMaker(std::string product);  // as the build was configured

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
