#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "platform/html/html.h"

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

}  // namespace tarnwel::ui::demo
