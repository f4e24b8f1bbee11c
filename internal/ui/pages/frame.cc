#include "internal/ui/pages/frame.h"

#include "internal/ui/form/file.h"
#include "internal/ui/form/form.h"
#include "platform/archive/gzip.h"
#include "platform/crypto/random.h"
#include "platform/files/files.h"
#include "platform/http/browser.h"

namespace tarnwel::ui::pages {
namespace {

constexpr size_t bootIDSize = 8;
constexpr size_t maxPasswordChecks = 5;  // at once; each takes a small board about a second

// Browsers ignore the port when they store cookies, so the name has it: that keeps two helpers on
// one host apart. Over plain HTTP they refuse a cookie with the name of a secure one, so these two
// names differ as well.
std::string cookieName(const http::Request& request, bool secure) {
    const auto host = request.Headers.Get("Host");
    const auto colon = host.rfind(':');
    const auto port = colon == std::string::npos ? "" : host.substr(colon + 1);
    const bool hasPort = !port.empty() && port.find_first_not_of("0123456789") == std::string::npos;
    return Format("{}tarnwel_session{}", secure ? "__Secure-" : "", hasPort ? "_" + port : "");
}

}  // namespace

Frame::Frame(ui::Config config)
    : Config(std::move(config)),
      Boot(Hex(crypto::SystemRandom().Octets(bootIDSize))),
      Passwords(Config.Clock, maxPasswordChecks),
      devicesAtStart(savedDevices().value_or("")) {}

Frame::Upcoming Frame::Next() const {
    const auto saved = LoadSettings(files::Join(Config.Dir, SettingsFile));
    if (!saved) return {Config.Running};
    const auto values = saved->Apply(Config.Running, Config.Locked).Values;
    auto inForce = Config.Running;
    inForce.CheckUpdates = values.CheckUpdates;  // needs no restart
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
        const auto object = form::DecodeObject(content);  // its layout doesn't matter
        all += '\n' + (object ? form::EncodeObject(*object) : content);
    }
    return all;
}

std::string Frame::Cmd(std::string_view arguments) const {
    return Format("{} {}{}", Config.Command, arguments, Config.DirArg);
}

Limiter::Verdict Frame::CheckPassword(const Visit& visit, std::string_view password) {
    return Passwords.Check(visit.Client(), [&] { return Config.Store.CheckPassword(password); });
}

std::string Frame::SessionOf(const Visit& visit) {
    return http::CookieValue(visit.Request, cookieName(visit.Request, visit.Request.Secure));
}

bool Frame::HasSession(const Visit& visit) const {
    return Config.Store.ValidSession(SessionOf(visit), Config.Now());
}

http::Response Frame::withSession(const Visit& visit, http::Response answer,
                                  std::string token) const {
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
    if (blocked.Busy) return "The helper is busy with other attempts. Try again in a moment.";
    return Format("Too many wrong {}. Try again in {} minutes.", wrong, blocked.Minutes());
}

}  // namespace tarnwel::ui::pages
