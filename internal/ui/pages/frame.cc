#include "internal/ui/pages/frame.h"

#include "platform/crypto/random.h"
#include "platform/files/files.h"
#include "platform/http/browser.h"

namespace tarnwel::ui::pages {
namespace {

constexpr size_t bootIDSize = 8;

// Browsers keep cookies by host alone: the port keeps two helpers on one host apart.
std::string cookieName(const http::Request& request) {
    const auto host = request.Headers.Get("Host");
    const auto colon = host.rfind(':');
    const auto port = colon == std::string::npos ? "" : host.substr(colon + 1);
    const bool hasPort = !port.empty() && port.find_first_not_of("0123456789") == std::string::npos;
    return hasPort ? "tarnwel_session_" + port : "tarnwel_session";
}

http::Response withCookie(const http::Request& request, http::Response answer,
                          std::string_view token, std::chrono::seconds maxAge) {
    http::SetCookie(answer, {cookieName(request), std::string(token), maxAge, request.Secure});
    return answer;
}

}  // namespace

Frame::Frame(ui::Config config)
    : Config(std::move(config)),
      Boot(Hex(crypto::SystemRandom().Octets(bootIDSize))),
      Passwords(Config.Clock) {}

Frame::Upcoming Frame::Next() const {
    const auto saved = LoadSettings(files::Join(Config.Dir, SettingsFile));
    if (!saved) return {Config.Running};
    const auto values = saved->Apply(Config.Running, Config.Locked);
    auto inForce = Config.Running;
    inForce.CheckUpdates = values.CheckUpdates;  // needs no restart
    return {values, values != inForce};
}

std::string Frame::Cmd(std::string_view arguments) const {
    return Format("{} {}{}", Config.Command, arguments, Config.DirArg);
}

Limiter::Verdict Frame::CheckPassword(const Visit& visit, std::string_view password) {
    return Passwords.Check(visit.Client(), [&] { return Config.Store.CheckPassword(password); });
}

bool Frame::HasSession(const Visit& visit) const {
    const auto token = http::CookieValue(visit.Request, cookieName(visit.Request));
    return Config.Store.ValidSession(token, Config.Now());
}

http::Response Frame::SignedIn(const Visit& visit, http::Response answer) const {
    return withCookie(visit.Request, std::move(answer), Config.Store.NewSession(Config.Now()),
                      SessionLifetime);
}

http::Response Frame::SignedOut(const Visit& visit, http::Response answer) {
    return withCookie(visit.Request, std::move(answer), "", std::chrono::seconds(0));
}

http::Response Fragment(Markup markup) {
    return {.Headers = {{"Content-Type", "text/html; charset=utf-8"}},
            .Body = std::move(markup).Release()};
}

http::Response Download(std::string_view name, std::string contentType, std::string content) {
    return {.Headers = {{"Content-Type", std::move(contentType)},
                        {"Content-Disposition", Format(R"(attachment; filename="{}")", name)}},
            .Body = std::move(content)};
}

std::string TooManyPasswords(const Limiter::Verdict& blocked) {
    return Format("Too many wrong passwords. Try again in {} minutes.", blocked.Minutes());
}

}  // namespace tarnwel::ui::pages
