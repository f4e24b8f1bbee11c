#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "base/context.h"
#include "internal/home/state.h"
#include "internal/ui/config.h"
#include "internal/ui/history/recorder.h"
#include "internal/ui/limiter.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/pending_adds.h"
#include "internal/ui/pages/redraw.h"
#include "internal/ui/store.h"
#include "platform/http/form.h"

namespace tarnwel::ui::pages {

using html::Markup;

// A request from somebody who may call its route. On routes that are open to anybody, the body
// isn't read until a handler asks for it or for a value of its form.
class Visit {
public:
    Visit(const Context& context, http::Request& request, size_t maxBodySize)
        : Ctx(context), Request(request), MaxBodySize(maxBodySize) {}

    const Context& Ctx;
    http::Request& Request;
    const size_t MaxBodySize;  // the route's
    ui::Sender Sender;         // set on the routes of paired apps

    Result<void> ReadBody();  // into Request.Body; later calls return the first result

    // The posted fields, then those of the query. A body that is too large or incomplete counts as
    // having no fields. Where that would do harm, call ReadForm first.
    const http::Form& Form();
    Result<void> ReadForm();
    std::string Value(std::string_view name) { return Form().Get(name); }
    bool Has(std::string_view name) { return Form().Has(name); }

    std::string Client() const { return Request.PeerHost(); }
    std::string BearerToken() const;  // "" without one
    bool IsHtmx() const { return Request.Headers.Has("HX-Request"); }

    // Sends the whole browser window there, even if htmx asked for a fragment.
    http::Response Redirect(std::string_view target) const;

private:
    Result<http::Form> posted();

    std::optional<Result<void>> bodyRead;
    std::optional<http::Form> form;
    Result<void> outcome;  // of reading the form
};

// Checks a target that came with a request: returns it if it is a path of this site, else "/".
std::string LocalPath(std::string_view target);

// The entries of the navigation.
enum class Tab : uint8_t {
    None,  // a page without navigation
    Dashboard,
    Home,
    Devices,
    Add,
    Pairing,
    Settings,
    Log,
    Snapshot,
    Account,
};

struct RestartOffer {
    std::string Next = "/";  // the page to open after the restart
    bool Stay = false;       // stay on this page instead
    look::Style Style = look::Style::Main;
};

// What the layout needs to know about a page.
struct Page {
    std::string Title;
    pages::Tab Tab = Tab::None;
    std::string Flash;                    // a success, shown on top
    std::string Error;                    // a failure, shown on top
    std::optional<RestartOffer> Restart;  // beside the Flash, in place of the banner below
    Markup Head;                          // above the notices; empty: the title
    bool Narrow = false;                  // one slim column
    // Each is false for a page that itself says the same.
    bool RestartBanner = true;  // changes wait for a restart
    bool RestoreBanner = true;  // a snapshot waits to be restored
    bool UpdateBanner = true;   // a newer version is out
};

// The layout and the state of all pages.
class Frame {
public:
    Frame(ui::Config config, home::State& home);

    const ui::Config Config;
    const std::string Boot;  // identifies this run of the program, so that a page notices a restart
    home::State& Home;       // as the companion app has sent it
    history::Recorder Graphs;
    Limiter Passwords;  // limits guesses of the setup code and the password
    Limiter HookCalls;  // separate, so that a device with an old address can't lock the owner out
    PendingAdds Adds;
    Drawings HomeDrawings;

    // A whole page: the content within the layout.
    http::Response Render(const Page& page, const Markup& content) const;

    struct Upcoming {
        ui::Values Values;
        bool Pending = false;  // they wait for a restart
    };
    // The settings that will be in force after a restart.
    Upcoming Next() const;

    // Whether the saved devices differ from those that the bridge started with.
    bool DevicesWait() const;

    // Forgets the home and its graphs, on the disk too, if this app has sent it. "" is any app.
    void ForgetHome(std::string_view sender = "");

    // "tarnwel-server ui code", as it must be typed on this computer.
    std::string Cmd(std::string_view arguments) const;
    // Says that a snapshot waits to be restored, and offers to drop it. Empty if none waits.
    Markup RestoreNotice() const;
    // Once pressed, the wait for the restart replaces the button. If the program can't restart
    // itself, a text says what to do instead.
    Markup RestartButton(const RestartOffer& offer = {}) const;

    // These count as an attempt by the visit's client; see Passwords.
    Limiter::Verdict CheckPassword(const Visit& visit, std::string_view password);
    Limiter::Verdict CheckSetupCode(const Visit& visit, std::string_view code);
    static std::string SessionOf(const Visit& visit);  // its token, unchecked
    bool HasSession(const Visit& visit) const;
    // These add a cookie to the answer: one with a new session (`opener` is as in
    // Store::NewSession), one that extends the visit's session, or one that ends it.
    http::Response SignedIn(const Visit& visit, http::Response answer,
                            std::string_view opener = "") const;
    http::Response Renewed(const Visit& visit, http::Response answer) const;
    static http::Response SignedOut(const Visit& visit, http::Response answer);

private:
    Result<std::string> savedDevices() const;
    http::Response withSession(const Visit& visit, http::Response answer, std::string token) const;

    const std::string devicesAtStart;
};

http::Response Gone();                   // for a device that was removed while its page was open
http::Response Fragment(Markup markup);  // for htmx to put into a page
// For pages of megabytes. The compressed length tells eavesdroppers something about the content, so
// don't use it for codes and keys.
http::Response Compressed(const Visit& visit, http::Response answer);
// A file for the browser to save. The name isn't escaped, so it must be safe: the program's own, or
// a plain word.
http::Response Download(std::string_view name, std::string contentType, std::string content);

// The message for a blocked visitor. `wrong` is what was tried: "passwords".
std::string TryLater(const Limiter::Verdict& blocked, std::string_view wrong = "passwords");

}  // namespace tarnwel::ui::pages
