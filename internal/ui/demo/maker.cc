/*
 * Builds the markup that tells readers and search engines that a page belongs to the demo.
 * OwnMaker fills a Maker from the build's settings, and Banner and Head then turn its fields into
 * HTML, leaving out the link of a field that is empty.
 */
#include "internal/ui/demo/maker.h"

#include "base/text.h"

namespace tarnwel::ui::demo {

using html::Markup;
using html::Write;

Markup Maker::Banner() const {
    const Markup name("Pendrake Helper");
    Markup links;
    for (const auto& address : Pages) {
        const auto scheme = address.find("://");
        links += Write(R"({}<a href="{}">{}</a>)", links.IsEmpty() ? "" : " · ", address,
                       address.substr(scheme == address.npos ? 0 : scheme + 3));
    }
    return Write(R"(<aside aria-label="About this demo"><p class="demo-banner">A demo of the {}’s )"
                 "page with a made-up home. Nothing here is real, and the buttons don’t change "
                 "anything. {}</p></aside>",
                 Product.empty() ? name : Write(R"(<a href="{}">{}</a>)", Product, name), links);
}

Markup Maker::Head(std::string_view path) const {
    Markup head(R"(<meta name="description" content="A demo of the Pendrake Helper's own web )"
                R"(page, with a made-up home: timers, alerts, devices and the log.">)");
    if (!Site.empty())
        head += Write(R"(<link rel="canonical" href="{}">)", Site + std::string(path));
    return head += Markup(R"(<meta name="robots" content="noindex">)");
}

Maker OwnMaker(std::string product) {
    Maker maker{.Site = MAKER_SITE, .Product = std::move(product)};
    // Head puts the path directly behind the site, so a slash at the end here would be doubled.
    if (maker.Site.ends_with('/')) maker.Site.pop_back();
    for (const auto address : Words(MAKER_PAGES)) maker.Pages.emplace_back(address);
    return maker;
}

}  // namespace tarnwel::ui::demo
