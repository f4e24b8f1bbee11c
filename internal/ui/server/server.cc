#include "internal/ui/server/server.h"

#include <optional>

#include "internal/ui/pages/pages.h"
#include "internal/ui/server/routes.h"
#include "platform/http/headers.h"
#include "platform/http/url.h"

namespace tarnwel::ui::server {
namespace {

using pages::Visit;

// Every answer has these headers, unless its page sets others.
constexpr std::pair<const char*, const char*> securityHeaders[] = {
    {"Content-Security-Policy",
     "default-src 'self'; img-src 'self' data:; style-src 'self'; script-src 'self'; "
     "frame-ancestors 'none'; base-uri 'none'; form-action 'self'"},
    {"X-Content-Type-Options", "nosniff"},
    // Under "no-referrer" browsers send plain forms with "Origin: null", which looks cross-origin.
    {"Referrer-Policy", "same-origin"},
    {"Cache-Control", "no-store"},
};

// Open pages send these requests by themselves, so they don't show that a person is there.
bool isPoll(const http::Request& request) {
    return http::Unescape(request.Path()).starts_with("/part/");
}

// After signing in, it leads back to the requested page, or to the page whose form was refused.
std::string signInAddress(const http::Request& request) {
    const auto form = http::ParseUrl(request.Headers.Get("Referer"));
    if (request.Method == "POST" && form && request.Path() != "/logout") {
        return "/login?unsaved=1&next=" + http::EscapeQuery(form->Target);
    }
    const bool comesBack = request.Method == "GET" && !isPoll(request) && request.Path() != "/";
    return comesBack ? "/login?next=" + http::EscapeQuery(request.Target) : "/login";
}

// The answer to a visitor who may not call the route; none if he may.
std::optional<http::Response> refusal(const pages::Frame& frame, access who, Visit& visit) {
    auto& store = frame.Config.Store;
    if (who == access::App) {
        const auto sender = store.SenderFor(visit.BearerToken());
        if (!sender) return pages::AppUnauthorized();
        visit.Sender = *sender;
        return std::nullopt;
    }
    if (store.NeedsPassword()) return visit.Redirect("/setup");
    if (!frame.HasSession(visit)) return visit.Redirect(signInAddress(visit.Request));
    return std::nullopt;
}

http::Response admit(pages::Frame& frame, const route& route, Visit& visit) {
    if (route.Who == access::Anybody) return route.Handle(frame, visit);

    // A stranger's body is never read. Reading a body may take minutes, so the check is repeated
    // after that.
    if (route.MaxBodySize > 0) {
        if (auto refused = refusal(frame, route.Who, visit)) return *std::move(refused);
        (void)visit.ReadBody();  // the handler learns of a failure when it asks
    }
    // The session is renewed before the check, so that whatever ends the old session also ends the
    // new one.
    const bool renews = route.Who == access::Owner && !isPoll(visit.Request);
    const auto renewal = renews ? frame.Renewed(visit, {}).Headers.Get("Set-Cookie") : "";
    if (auto refused = refusal(frame, route.Who, visit)) return *std::move(refused);

    auto answer = route.Handle(frame, visit);
    if (renews && !answer.Headers.Has("Set-Cookie")) answer.Headers.Add("Set-Cookie", renewal);
    return answer;
}

}  // namespace

Server::Server(Config config, home::State& home)
    : frame(std::make_unique<pages::Frame>(std::move(config), home)) {
    for (const auto& route : routes()) {
        router.AddUnread(route.Pattern,
                         [this, &route](const Context& context, http::Request request) {
                             Visit visit(context, request, route.MaxBodySize);
                             return admit(*frame, route, visit);
                         });
    }
}

Server::~Server() = default;

http::Response Server::Handle(const Context& context, http::Request request) const {
    auto answer = http::IsCrossOrigin(request)
                      ? http::PlainText(403, "cross-origin request refused")
                      : router.Handle(context, std::move(request));
    for (const auto& [name, value] : securityHeaders) {
        if (!answer.Headers.Has(name)) answer.Headers.Add(name, value);
    }
    return answer;
}

void Server::Run(const Context& context) { frame->Graphs.Run(context); }

history::History& Server::History() { return frame->Graphs.History; }

}  // namespace tarnwel::ui::server
