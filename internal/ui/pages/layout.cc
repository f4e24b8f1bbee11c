// The layout around the content of every page.
#include "internal/snapshot/restore.h"
#include "internal/ui/look/assets.h"
#include "internal/ui/pages/frame.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Tone;

// If Config.Name is still this, Render puts productName into the title and the header instead. Any
// other name is shown as it stands. The footer has productName either way.
constexpr std::string_view defaultName = "Tarnwel Helper";
constexpr std::string_view productName = "Pendrake Helper";  // the name that people know

struct link {
    Tab Of;
    const char* Label;
    const char* Path;
    const char* Icon;
};

// A phone's bar has room for these, and for "More" with the others.
constexpr link firstLinks[] = {
    {Tab::Dashboard, "Dashboard", "/", "layout-dashboard"},
    {Tab::Home, "Home", "/home", "house"},
    {Tab::Devices, "Devices", "/devices", "plug"},
    {Tab::Add, "Add a device", "/add", "circle-plus"},
};
constexpr link moreLinks[] = {
    {Tab::Pairing, "Pairing", "/pair", "qr-code"},
    {Tab::Settings, "Settings", "/settings", "sliders-horizontal"},
    {Tab::Log, "Log", "/logs", "scroll-text"},
    {Tab::Snapshot, "Snapshot", "/snapshot", "archive"},
    {Tab::Account, "Account", "/account", "circle-user"},
};

// Draws both lists the same way and marks the link of the current tab. The browser itself opens
// the second list, because the button's popovertarget matches the id of the popover, so the two
// must stay equal.
Markup navigation(Tab current) {
    const auto draw = [&](const link& link) {
        return Write(R"(<a href="{}"{}>{}{}</a>)", link.Path,
                     look::When(link.Of == current, Markup(R"( aria-current="page")")),
                     look::Icon(link.Icon), link.Label);
    };
    return Write(R"(<nav aria-label="Pages">{})"
                 R"(<button type="button" popovertarget="more">{}More</button>)"
                 R"(<div id="more" popover>{}</div></nav>)",
                 look::Each(firstLinks, draw), look::Icon("ellipsis"), look::Each(moreLinks, draw));
}

// Says what the next start will change.
Markup restartBanner(const Frame& frame, const Frame::Upcoming& next) {
    // Changed devices call for a restart only if the bridge will be on after it.
    const bool devices = next.Values.Bridge && frame.DevicesWait();
    if (!next.Pending && !devices) return {};
    // The return above has ruled out that neither is true, so without devices it must be the
    // settings that wait.
    const auto* const what =
        !devices       ? "Saved settings"
        : next.Pending ? "Saved settings, and devices that were added, changed or removed,"
                       : "Devices that were added, changed or removed";
    return look::Notice(Tone::Warn, Format("{} take effect when the helper restarts.", what),
                        frame.RestartButton());
}

Markup banners(const Frame& frame, const Page& page) {
    const auto next = frame.Next();
    auto all = look::When(page.RestoreBanner, frame.RestoreNotice());
    // A snapshot that waits to be restored needs the same restart and has its own notice, so the
    // two never show together. On a page that doesn't want the restore notice, `all` is empty and
    // this one can still appear.
    if (page.RestartBanner && all.IsEmpty()) all = restartBanner(frame, next);
    // This goes by the saved setting, so switching the check off hides the notice without a
    // restart. Update may be unset and has to be tested before the call below.
    if (!page.UpdateBanner || !frame.Config.Update || !next.Values.CheckUpdates) return all;
    if (const auto update = frame.Config.Update(); update.Newer) {
        all += look::Notice(
            Tone::Plain,
            Format("Version {} of the helper is out. This is {}.", update.Latest, update.Current),
            look::LinkButton("Update", "/settings#updates"));
    }
    return all;
}

// Without its settle delay, htmx makes new buttons work at once.
Markup head(std::string_view title, std::string_view name) {
    // The doubled braces in the htmx settings come out as single ones; the others are filled in
    // below. With allowEval off, htmx runs no code from attributes, such as hx-on or filters in
    // hx-trigger. With no history cache, going back fetches the page again. Deferred scripts run
    // in their order here, so htmx is ready before app.js.
    return Write(R"(<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1, viewport-fit=cover">
<meta name="htmx-config" content='{{"includeIndicatorStyles":false,"allowEval":false,"allowScriptTags":false,"historyCacheSize":0,"defaultSettleDelay":0}}'>
<title>{} · {}</title>
<meta name="theme-color" content="#291c57">
<link rel="icon" type="image/svg+xml" href="{}">
<link rel="stylesheet" href="{}">
<script src="{}" defer></script>
<script src="{}" defer></script>
</head>)",
                 title, name, look::AssetAddress("icon.svg"), look::AssetAddress("app.css"),
                 look::AssetAddress("htmx.min.js"), look::AssetAddress("app.js"));
}

}  // namespace

http::Response Frame::Render(const Page& page, const Markup& content) const {
    const std::string_view name = Config.Name == defaultName ? productName : Config.Name;
    // A page without a tab gets neither the navigation nor the banners, but still its own flash
    // and error.
    const bool hasNavigation = page.Tab != Tab::None;

    auto top = page.Head.IsEmpty() ? look::Head(page.Title) : page.Head;
    if (hasNavigation) top += banners(*this, page);
    if (!page.Flash.empty()) top += look::Notice(Tone::Ok, page.Flash);
    if (!page.Error.empty()) top += look::Notice(Tone::Bad, page.Error);

    const auto site =
        Write(R"( · <a href="{}" rel="noreferrer">About the helper</a>)", Config.Site);
    // With hx-boost on the body, htmx fetches links and forms itself, so a link to a download has
    // to switch it off. The tabindex lets the skip link move the focus to the content.
    return Fragment(Write(R"(<!doctype html>
<html lang="en">
{}
<body hx-boost="true">
<header class="top"><a class="skip" href="#main">Skip to the content</a>
<a class="brand" href="/"><img src="{}" alt="">{}</a>{}</header>
<main id="main" tabindex="-1"{}>
{}
{}
<div id="trouble" class="notice bad" role="alert"></div>
</main>
<footer>{} {}{}</footer>
</body>
</html>
)",
                          head(page.Title, name), look::AssetAddress("icon.svg"), name,
                          hasNavigation ? navigation(page.Tab) : Markup(),
                          look::When(page.Narrow, Markup(R"( class="narrow")")), top, content,
                          productName, Config.Version, look::When(!Config.Site.empty(), site)));
}

// Empty if no snapshot is staged, which is how banners knows that it may show the restart notice.
Markup Frame::RestoreNotice() const {
    if (!snapshot::Staged(Config.Dir)) return {};
    return look::Notice(
        Tone::Warn,
        "A snapshot waits to be restored when the helper restarts. Whatever you add or change "
        "until then is lost.",
        Write(R"(<form method="post" action="/snapshot/cancel">{}</form>)",
              Draw(look::Button{.Label = "Don't restore", .Style = look::Style::Secondary})));
}

// Without a Restart function the program can't restart itself, so there is a hint and no button.
// Otherwise htmx replaces the form with the answer to its post, and the plain method and action
// serve a browser without scripts. The field "stay" is sent only if the offer asks for it.
Markup Frame::RestartButton(const RestartOffer& offer) const {
    if (!Config.Restart) {
        return Markup(R"(<span class="muted">Restart its service to apply them.</span>)");
    }
    return Write(R"(<form method="post" action="/restart" hx-post="/restart" hx-target="this" )"
                 R"(hx-swap="outerHTML">{}{}{}</form>)",
                 look::Hidden("next", offer.Next),
                 look::When(offer.Stay, look::Hidden("stay", "1")),
                 look::Draw(look::Button{.Label = "Restart now", .Style = offer.Style}));
}

}  // namespace tarnwel::ui::pages
