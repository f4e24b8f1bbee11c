#include "internal/ui/server/routes.h"

#include "internal/ui/look/assets.h"

namespace tarnwel::ui::server {
namespace {

using pages::Visit;

constexpr size_t KiB = 1024;
constexpr size_t noBody = 0;
constexpr size_t aForm = 64 * KiB;

template <class Page, class Handler>
auto to(Page& page, Handler Page::*handler) {
    return [&page, handler](Visit& visit) { return (page.*handler)(visit); };
}

// For a page without state, which is a function.
auto to(pages::Frame& frame, http::Response (*handler)(pages::Frame&, Visit&)) {
    return [&frame, handler](Visit& visit) { return handler(frame, visit); };
}

http::Response staticFile(Visit& visit) {
    const auto asset = look::FindAsset(visit.Request.PathValue("name"));
    if (!asset) return http::NotFound();
    return {.Headers = {{"Content-Type", std::string(asset->ContentType)},
                        {"Cache-Control", "max-age=3600"}},
            .Body = std::string(asset->Content)};
}

http::Response healthCheck(pages::Frame& frame, Visit&) {
    auto answer = http::PlainText(200, "ok");
    answer.Headers.Add("Tarnwel-Helper-Version", frame.Config.Version);
    return answer;
}

}  // namespace

std::vector<route> routes(site& site) {
    using enum access;
    using namespace pages;
    return {
        {"GET /static/{name}", Anybody, noBody, staticFile},
        {"GET /healthz", Anybody, noBody, to(site.Frame, healthCheck)},

        // Signing in
        {"GET /setup", Anybody, noBody, to(site.SignIn, &SignIn::SetupPage)},
        {"POST /setup", Anybody, aForm, to(site.SignIn, &SignIn::SetupPost)},
        {"GET /login", Anybody, noBody, to(site.SignIn, &SignIn::LoginPage)},
        {"POST /login", Anybody, aForm, to(site.SignIn, &SignIn::LoginPost)},
        {"POST /logout", Owner, aForm, to(site.SignIn, &SignIn::Logout)},

        // The dashboard and the home

        // Settings

        // Devices

        // Pairing, the log and upkeep

        // For other programs
    };
}

}  // namespace tarnwel::ui::server
