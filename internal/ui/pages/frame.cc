/*
 * Puts the content of a page into the common layout and keeps what the pages share: the settings,
 * the home, the limits on guesses and the session cookies. A Visit reads its request's body and
 * form when first asked and remembers the result, so handlers may ask in any order. Render adds
 * the navigation and the notices, which compare the saved settings and devices with those this run
 * started with. The session methods take a finished answer and return it with a cookie added,
 * under a name that depends on the scheme and port of the request.
 */
#include "internal/ui/pages/frame.h"

#include <algorithm>

#include "base/text.h"
#include "internal/snapshot/restore.h"
#include "internal/ui/form/file.h"
#include "internal/ui/form/form.h"
#include "internal/ui/look/blocks.h"
#include "platform/archive/gzip.h"
#include "platform/crypto/random.h"
#include "platform/files/files.h"
#include "platform/http/headers.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::Tone;

// Render shows productName in place of this one; a name that the owner chose is shown as it is.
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

// The button finds its popover by the id "more", so the two must change together. The browser
// opens it without a script.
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
    // With the bridge off after the restart, changed devices have no effect, so they aren't even
    // read.
    const bool devices = next.Values.Bridge && frame.DevicesWait();
    if (!next.Pending && !devices) return {};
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
    // At most one of the two notices is shown. A waiting restore comes first, since it discards
    // the changes that the other would announce.
    if (page.RestartBanner && !page.Restart && all.IsEmpty()) all = restartBanner(frame, next);
    // Asks the saved settings, not the running ones: switching the update check on or off counts
    // at once.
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
    // The doubled braces are plain ones to Write. With no history cache, htmx keeps no pages in
    // the browser's storage and fetches them again on "Back"; Visit::Redirect allows for such
    // requests. Deferred scripts run in their order here, so htmx is there before app.js.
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

constexpr size_t bootIDSize = 8;
constexpr size_t maxPasswordChecks = 5;  // at once; each takes a small board about a second

// Browsers ignore the port when they store cookies, so the name has it: that keeps two helpers on
// one host apart. Over plain HTTP they refuse a cookie with the name of a secure one, so these two
// names differ as well.
std::string cookieName(const http::Request& request, bool secure) {
    // "lamp:8080" gives "tarnwel_session_8080", with "__Secure-" in front over HTTPS. The last
    // colon of "[::1]" is part of the address; what follows it, "1]", isn't all digits and so is
    // no port. The digits test also keeps other characters of the header out of the cookie's name.
    const auto host = request.Headers.Get("Host");
    const auto colon = host.rfind(':');
    const auto port = colon == std::string::npos ? "" : host.substr(colon + 1);
    const bool hasPort = !port.empty() && port.find_first_not_of("0123456789") == std::string::npos;
    return Format("{}tarnwel_session{}", secure ? "__Secure-" : "", hasPort ? "_" + port : "");
}

}  // namespace

Result<void> Visit::ReadBody() {
    // A body can be read from the connection just once, so a failure is kept as well.
    if (!bodyRead) bodyRead = Request.ReadBody(MaxBodySize);
    return *bodyRead;
}

Result<http::Form> Visit::posted() {
    TRY(ReadBody());
    return http::PostedForm(Request);
}

const http::Form& Visit::Form() {
    if (form) return *form;
    auto fields = posted();
    // The error must be taken before the fields are moved from. It is kept for ReadForm, while the
    // form goes on without posted fields. Those of the query are added even then, so finding a
    // field doesn't prove that the post was read.
    if (!fields) outcome = fields.error();
    form = std::move(fields).value_or(http::Form());
    for (const auto& [name, value] : http::Form::Parse(Request.Query()).value_or(http::Form())) {
        form->Add(name, value);
    }
    return *form;
}

Result<void> Visit::ReadForm() {
    // Called for its effect: it sets the outcome, unless an earlier call has.
    Form();
    return outcome;
}

std::string Visit::BearerToken() const { return http::BearerToken(Request); }

http::Response Visit::Redirect(std::string_view target) const {
    const auto is = [&](std::string_view header) { return Request.Headers.Get(header) == "true"; };
    // A script's request follows a 303 by itself, and htmx would put the target page into the
    // fragment's place. HX-Redirect makes it load the page in the window instead. Boosted and
    // history requests replace the whole body anyway, so they get the normal redirect.
    if (is("HX-Request") && !is("HX-Boosted") && !is("HX-History-Restore-Request")) {
        return {.Status = 204, .Headers = {{"HX-Redirect", std::string(target)}}};
    }
    return http::SeeOther(std::string(target));
}

std::string LocalPath(std::string_view target) {
    // Browsers read a backslash as a slash, and pass over tabs and line ends.
    const auto misleads = [](unsigned char c) { return c == '\\' || c < 0x20 || c == 0x7f; };
    // "//host" leads to another site, and so does "/\host" once the backslash is read as a slash.
    // The test takes unsigned characters, as otherwise the octets of UTF-8 could be negative and
    // count as below 0x20.
    const bool isLocal = target.starts_with('/') && !target.starts_with("//") &&
                         std::none_of(target.begin(), target.end(), misleads);
    return isLocal ? std::string(target) : "/";
}

http::Response Frame::Render(const Page& page, const Markup& content) const {
    const std::string_view name = Config.Name == defaultName ? productName : Config.Name;
    const bool hasNavigation = page.Tab != Tab::None;

    auto top = page.Head.IsEmpty() ? look::Head(page.Title) : page.Head;
    if (hasNavigation) top += banners(*this, page);
    // The restart offer is drawn only with a Flash, and banners leaves out its own notice when an
    // offer is set. So a page that sets Restart needs a Flash too.
    if (!page.Flash.empty()) {
        top += look::Notice(Tone::Ok, page.Flash,
                            page.Restart ? RestartButton(*page.Restart) : Markup());
    }
    if (!page.Error.empty()) top += look::Notice(Tone::Bad, page.Error);

    const auto site =
        Write(R"( · <a href="{}" rel="noreferrer">About the helper</a>)", Config.Site);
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

Markup Frame::RestoreNotice() const {
    if (!snapshot::Staged(Config.Dir)) return {};
    return look::Notice(
        Tone::Warn,
        "A snapshot waits to be restored when the helper restarts. Whatever you add or change "
        "until then is lost.",
        Write(R"(<form method="post" action="/snapshot/cancel">{}</form>)",
              Draw(look::Button{.Label = "Don't restore", .Style = look::Style::Secondary})));
}

Markup Frame::RestartButton(const RestartOffer& offer) const {
    if (!Config.Restart) {
        return Markup(R"(<span class="muted">Restart its service to apply them.</span>)");
    }
    // With htmx the answer replaces this form. Without it the same form is posted the usual way,
    // and the answer is a whole page.
    return Write(R"(<form method="post" action="/restart" hx-post="/restart" hx-target="this" )"
                 R"(hx-swap="outerHTML">{}{}{}</form>)",
                 look::Hidden("next", offer.Next),
                 look::When(offer.Stay, look::Hidden("stay", "1")),
                 look::Draw(look::Button{.Label = "Restart now", .Style = offer.Style}));
}

// Members are initialized in the order of their declaration. Graphs gets the member Config, as the
// parameter has been moved from by then. devicesAtStart comes last because savedDevices reads
// Config; if that fails, it is empty, and devices that can be read later count as changed.
Frame::Frame(ui::Config config, home::State& home)
    : Config(std::move(config)),
      Boot(Hex(crypto::SystemRandom().Octets(bootIDSize))),
      Home(home),
      Graphs(Config, home),
      Passwords(Config.Clock, maxPasswordChecks),
      HookCalls(Config.Clock),
      Adds(Config.Clock),
      devicesAtStart(savedDevices().value_or("")) {}

Frame::Upcoming Frame::Next() const {
    const auto saved = LoadSettings(files::Join(Config.Dir, SettingsFile));
    // Settings that can't be loaded count as unchanged: the running ones are returned, with
    // nothing pending.
    if (!saved) return {Config.Running};
    const auto values = saved->Apply(Config.Running, Config.Locked).Values;
    auto inForce = Config.Running;
    inForce.CheckUpdates = values.CheckUpdates;  // needs no restart
    // While the bridge is off and stays off, its port and camera picture matter to nobody, so a
    // change of them alone asks for no restart. Switching the bridge on does, as Bridge itself
    // then differs.
    if (!values.Bridge && !inForce.Bridge) {
        inForce.BridgePort = values.BridgePort;
        inForce.CameraPicture = values.CameraPicture;
    }
    return {values, values != inForce};
}

// If the saved devices can't be read, nothing asks for a restart: they would be missing from Home.
bool Frame::DevicesWait() const {
    const auto saved = savedDevices();
    return saved && *saved != devicesAtStart;
}

Result<std::string> Frame::savedDevices() const {
    std::string all;
    if (Config.SavedDevices) {
        TRY(all, Config.SavedDevices());
    }
    for (const auto& file : Config.Files) {
        TRY(const auto content, form::File(file, Config.BridgeDir).ReadRaw());
        // Encoding the object again makes files that differ just in spaces or line ends compare as
        // equal. Text that is no object is compared as it stands.
        const auto object = form::DecodeObject(content);  // its layout doesn't matter
        all += '\n' + (object ? form::EncodeObject(*object) : content);
    }
    return all;
}

void Frame::ForgetHome(std::string_view sender) {
    Home.Forget(sender);
    Graphs.Save();
}

std::string Frame::Cmd(std::string_view arguments) const {
    // No space stands before DirArg, so it must bring its own unless it is empty.
    return Format("{} {}{}", Config.Command, arguments, Config.DirArg);
}

Limiter::Verdict Frame::CheckPassword(const Visit& visit, std::string_view password) {
    // The check is passed as a function, which leaves it to the limiter whether to run it.
    return Passwords.Check(visit.Client(), [&] { return Config.Store.CheckPassword(password); });
}

// Who cleared the password on this computer is the owner, so he doesn't wait for earlier guesses.
Limiter::Verdict Frame::CheckSetupCode(const Visit& visit, std::string_view code) {
    // This must come before the check, which would otherwise still count the earlier guesses.
    // Codes and passwords share one limiter, so both are forgiven.
    if (Config.Store.TakeReset()) Passwords.Forgive();
    return Passwords.Check(visit.Client(), [&] { return Config.Store.CheckSetupCode(code); });
}

std::string Frame::SessionOf(const Visit& visit) {
    // The name depends on the scheme, so a session begun over HTTPS isn't found over plain HTTP.
    return http::CookieValue(visit.Request, cookieName(visit.Request, visit.Request.Secure));
}

bool Frame::HasSession(const Visit& visit) const {
    return Config.Store.ValidSession(SessionOf(visit), Config.Now());
}

http::Response Frame::withSession(const Visit& visit, http::Response answer,
                                  std::string token) const {
    // The name and the attribute must come from the same value: browsers refuse a "__Secure-"
    // cookie that isn't marked secure.
    const bool secure = visit.Request.Secure;
    http::SetCookie(answer,
                    {cookieName(visit.Request, secure), std::move(token), SessionLifetime, secure});
    return answer;
}

http::Response Frame::SignedIn(const Visit& visit, http::Response answer,
                               std::string_view opener) const {
    return withSession(visit, std::move(answer), Config.Store.NewSession(Config.Now(), opener));
}

http::Response Frame::Renewed(const Visit& visit, http::Response answer) const {
    return withSession(visit, std::move(answer),
                       Config.Store.RenewSession(SessionOf(visit), Config.Now()));
}

http::Response Frame::SignedOut(const Visit& visit, http::Response answer) {
    const auto remove = [&](bool secure) {
        http::SetCookie(answer,
                        {cookieName(visit.Request, secure), "", std::chrono::seconds(0), secure});
    };
    // A lifetime of zero deletes a cookie. Over HTTPS both names are cleared, so none from an
    // earlier visit over HTTP remains. Over HTTP a browser wouldn't accept a change to the secure
    // one.
    remove(false);
    if (visit.Request.Secure) remove(true);
    return answer;
}

http::Response Gone() {
    return http::PlainText(404, "the helper no longer has this device; go back to Devices");
}

http::Response Fragment(Markup markup) {
    return {.Headers = {{"Content-Type", "text/html; charset=utf-8"}},
            .Body = std::move(markup).Release()};
}

http::Response Compressed(const Visit& visit, http::Response answer) {
    if (visit.Request.Headers.Get("Accept-Encoding").find("gzip") == std::string::npos) {
        return answer;
    }
    const auto packed = archive::Gzip(AsBytes(answer.Body));
    answer.Body = AsText(packed);
    answer.Headers.Add("Content-Encoding", "gzip");
    return answer;
}

http::Response Download(std::string_view name, std::string contentType, std::string content) {
    return {.Headers = {{"Content-Type", std::move(contentType)},
                        {"Content-Disposition", Format(R"(attachment; filename="{}")", name)}},
            .Body = std::move(content)};
}

std::string TryLater(const Limiter::Verdict& blocked, std::string_view wrong) {
    // Busy is asked first: it comes from attempts running at once, not from wrong ones, so no
    // minutes are named.
    if (blocked.Busy) return "The helper is busy with other attempts. Try again in a moment.";
    return Format("Too many wrong {}. Try again in {} minutes.", wrong, blocked.Minutes());
}

}  // namespace tarnwel::ui::pages
