/*
 * Turns a page drawn by the server into one that works as a plain file under a base address.
 * staticSite::Rewrite walks the page from tag to tag: text in between is copied, scripts and the
 * htmx settings are dropped, and other tags are written anew by formTag or otherTag, which send
 * local links through linkIn and folderOf. The parsing helpers consume the front of a string_view,
 * so one starts where the one before it stopped. Apart from that, fillDiv replaces the content of
 * a single element.
 */
#include "internal/ui/demo/rewrite.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "platform/http/message.h"

namespace tarnwel::ui::demo {
namespace {

using html::Markup;
using html::Write;

constexpr auto npos = std::string_view::npos;

// Removes the text before `end` from the front, and returns it. For npos that is all of it.
std::string_view take(std::string_view& text, size_t end) {
    const auto front = text.substr(0, end);
    text.remove_prefix(front.size());
    return front;
}

void skipPast(std::string_view& text, std::string_view mark) {
    take(text, text.find(mark));
    take(text, mark.size());
}

// The views point into the page, which must outlive them. Whole runs from the name to the closing
// quote, so an attribute can be copied just as it was written.
struct attribute {
    std::string_view Name;
    std::string_view Value;  // still escaped
    std::string_view Whole;
};

struct tag {
    std::string_view Name;  // "/title" for an end tag
    std::vector<attribute> Attributes;

    const attribute* Find(std::string_view name) const {
        const auto found = std::ranges::find(Attributes, name, &attribute::Name);
        return found == Attributes.end() ? nullptr : &*found;
    }
};

attribute takeAttribute(std::string_view& text) {
    const auto start = text;
    // The search starts at 1 so that at least one character is taken and the loop in takeTag moves
    // on. The slash of a tag that closes itself thus becomes an attribute named "/" and comes out
    // with a space before it.
    attribute taken{.Name = take(text, text.find_first_of("= \n>", 1))};
    if (text.starts_with("=\"") || text.starts_with("='")) {
        // The value ends at the same kind of quote that began it, so it may hold the other kind
        // and ">".
        const auto quote = take(text, 2).substr(1);
        taken.Value = text.substr(0, text.find(quote));
        skipPast(text, quote);
    }
    taken.Whole = start.substr(0, start.size() - text.size());
    return taken;
}

// The text begins with "<".
tag takeTag(std::string_view& text) {
    tag taken{.Name = take(text, text.find_first_of(" \n>")).substr(1)};
    while (true) {
        take(text, text.find_first_not_of(" \n"));
        if (text.empty() || text.starts_with('>')) break;
        taken.Attributes.push_back(takeAttribute(text));
    }
    take(text, 1);
    return taken;
}

std::string linkIn(const staticSite& site, std::string_view address) {
    constexpr std::string_view assets = "/static/";
    const auto base = html::Escape(site.Base);
    if (address.starts_with(assets)) {
        address.remove_prefix(assets.size());
        // With the base "/d", "/static/icon.svg?v=1" becomes "/d/icon.svg": static files lie
        // directly under the base, and the query is dropped.
        return Format("{}/{}", base, address.substr(0, address.find('?')));
    }
    const auto folder = folderOf(address);
    return base + (site.Folders.contains(folder) ? folder : "/");
}

// Keeps nothing of the form's tag but its action and class. A form without an action belongs to
// the page it stands on, so it leads to that page's folder.
std::string formTag(const staticSite& site, const tag& form, std::string_view folder) {
    const auto* action = form.Find("action");
    const auto* style = form.Find("class");
    return Format(R"(<form method="get" action="{}"{}{}>)",
                  linkIn(site, action != nullptr ? action->Value : folder),
                  style != nullptr ? " " : "", style != nullptr ? style->Whole : "");
}

std::string otherTag(const staticSite& site, const tag& tag) {
    constexpr std::string_view controls[] = {"input", "select", "textarea", "button"};
    const bool isControl = std::ranges::find(controls, tag.Name) != std::end(controls);
    auto text = Format("<{}", tag.Name);
    for (const auto& [name, value, whole] : tag.Attributes) {
        // Browsers don't submit a control that has no name, so a GET form adds no values to the
        // address. Other tags, such as meta, keep their name.
        if (name.starts_with("hx-") || (isControl && name == "name")) continue;
        const bool isOurLink = (name == "href" || name == "src") && value.starts_with('/');
        text += ' ';
        text += isOurLink ? Format(R"({}="{}")", name, linkIn(site, value)) : std::string(whole);
    }
    return text += '>';
}

bool configuresHtmx(const tag& tag) {
    const auto* name = tag.Find("name");
    return tag.Name == "meta" && name != nullptr && name->Value == "htmx-config";
}

}  // namespace

std::string folderOf(std::string_view address) {
    const http::Request request{.Target = std::string(address.substr(0, address.find('#')))};
    auto path = http::Unescape(request.Path());
    if (path == "/") {
        const auto range = request.QueryValue("range");
        return range.empty() || range == "6h" ? "/" : Format("/range-{}/", range);
    }
    // This must come before the dots are replaced, or the address would give "/logs-txt/".
    if (path == "/logs.txt") return "/logs/";
    std::ranges::replace(path, '.', '-');  // else web servers take it for a file's name
    return path.ends_with('/') ? path : path + '/';
}

Result<std::string> staticSite::Rewrite(std::string_view page, const std::string& folder) const {
    // That would be a pairing code or a camera's picture.
    if (page.find(R"(src="data:)") != npos) return Error("the page has an inline image");
    std::string rewritten;
    while (true) {
        rewritten += take(page, page.find('<'));
        if (page.empty()) break;
        const auto tag = takeTag(page);
        if (tag.Name == "script" || configuresHtmx(tag)) {
            // A script's text may contain "<", so it is skipped up to its end tag and not read as
            // tags.
            if (tag.Name == "script") skipPast(page, "</script>");
            if (page.starts_with('\n')) take(page, 1);
            continue;
        }
        rewritten += tag.Name == "form" ? formTag(*this, tag, folder) : otherTag(*this, tag);
        if (tag.Name == "body") rewritten += '\n' + Maker.Banner().Text();
        // Later titles belong to graphs.
        if (tag.Name == "/title" && rewritten.find("<body") == npos) {
            rewritten += '\n' + Maker.Head(Base + folder).Text();
        }
    }
    // Attribute values without a local link are copied as they stand, so the text can still turn
    // up in one, as in a title that quotes a script tag.
    if (rewritten.find("<script") != npos) return Error("a script is left");
    return rewritten;
}

std::string fillDiv(std::string page, std::string_view id, std::string_view inner) {
    const auto tagEnd = page.find('>', page.find(Format(R"(<div id="{}")", id)));
    if (tagEnd == npos) return page;
    const auto begin = tagEnd + 1;
    size_t at = begin;
    // Counts nested divs until the one that was opened is closed. If the content holds one inner
    // div, depth goes 1, 2, 1, 0. The increment steps over the "<" just seen, so after the loop
    // the outer end tag begins at `at - 1`.
    for (int depth = 1; depth > 0; at++) {
        const auto open = page.find("<div", at);
        const auto close = page.find("</div>", at);
        if (close == npos) return page;
        // Without a further opening tag `open` is npos, the largest size, so the closing tag
        // counts.
        depth += open < close ? 1 : -1;
        at = std::min(open, close);
    }
    return page.replace(begin, at - 1 - begin, inner);
}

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
    // Head puts the path directly behind the site, so the slash between them must come from the
    // path alone.
    if (maker.Site.ends_with('/')) maker.Site.pop_back();
    for (const auto address : Words(MAKER_PAGES)) maker.Pages.emplace_back(address);
    return maker;
}

}  // namespace tarnwel::ui::demo
