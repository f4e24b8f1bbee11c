#pragma once

#include <string>
#include <string_view>

#include "internal/ui/config.h"
#include "internal/ui/limiter.h"
#include "internal/ui/look/blocks.h"
#include "internal/ui/pages/visit.h"
#include "platform/html/html.h"
#include "platform/http/message.h"

// Each page has a file of its own, with its markup and a handler for each of its routes in
// server/routes.cc. One with state is a class, whose handlers are `http::Response (Visit&)`; the
// others are functions `http::Response (Frame&, Visit&)`. Handlers run on many threads at once.
namespace tarnwel::ui::pages {

using html::Markup;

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

// What the layout needs to know of a page.
struct Page {
    std::string Title;
    pages::Tab Tab = Tab::None;
    std::string Flash;          // a success, shown on top
    std::string Error;          // a failure, shown on top
    Markup Head;                // above the notices; empty: the title
    bool Narrow = false;        // one slim column
    bool RestartBanner = true;  // false for a page that tells itself what waits for a restart,
    bool RestoreBanner = true;  // of a snapshot that waits to be restored,
    bool UpdateBanner = true;   // or of updates
};

struct RestartOffer {
    std::string Next = "/";  // the page that follows the restart
    bool Stay = false;       // on this page instead
    look::Style Style = look::Style::Main;
};

// What all pages share.
class Frame {
public:
    explicit Frame(ui::Config config);

    const ui::Config Config;
    const std::string Boot;  // names this run of the program, so that a page can tell a restart
    Limiter Passwords;       // for the setup code and every check of the password

    // A whole page: the content within the layout.
    http::Response Render(const Page& page, const Markup& content) const;

    struct Upcoming {
        ui::Values Values;
        bool Pending = false;  // they wait for a restart
    };
    // The settings that will be in force after a restart.
    Upcoming Next() const;

    // Whether others are saved than those that the bridge has begun with.
    bool DevicesWait() const;

    // "tarnwel-server ui code", as it must be typed on this computer.
    std::string Cmd(std::string_view arguments) const;
    // That a snapshot waits to be restored, and the offer to drop it. Empty while none does.
    Markup RestoreNotice() const;
    // Gives way to the wait for the restart; where the program can't restart itself, it says so.
    Markup RestartButton(const RestartOffer& offer = {}) const;

    // As an attempt of the visit's client: see Passwords.
    Limiter::Verdict CheckPassword(const Visit& visit, std::string_view password);
    static std::string SessionOf(const Visit& visit);  // its token, unchecked
    bool HasSession(const Visit& visit) const;
    // The answer with the cookie of a fresh session (`opener` is as the Store takes it), with one
    // that makes the visit's own last longer, or with one that ends it.
    http::Response SignedIn(const Visit& visit, http::Response answer,
                            std::string_view opener = "") const;
    http::Response Renewed(const Visit& visit, http::Response answer) const;
    static http::Response SignedOut(const Visit& visit, http::Response answer);

private:
    Result<std::string> savedDevices() const;
    http::Response withSession(const Visit& visit, http::Response answer, std::string token) const;

    const std::string devicesAtStart;
};

http::Response Gone();  // of a device whose page was left open while it was removed
http::Response Fragment(Markup markup);  // for htmx to put into a page
// For pages of megabytes. Their length then tells strangers on the network something of what is in
// them, so not for codes and keys.
http::Response Compressed(const Visit& visit, http::Response answer);
// A file for the browser to save. Its name is the program's own, or made of letters and digits.
http::Response Download(std::string_view name, std::string contentType, std::string content);

// What the person is told. `wrong` is what was tried: "passwords".
std::string TryLater(const Limiter::Verdict& blocked, std::string_view wrong = "passwords");

}  // namespace tarnwel::ui::pages
