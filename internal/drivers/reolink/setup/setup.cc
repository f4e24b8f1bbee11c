#include "internal/drivers/reolink/setup/setup.h"

#include <algorithm>

#include "base/text.h"
#include "base/wait.h"
#include "internal/driver/kit/host.h"
#include "internal/drivers/reolink/protocol/device.h"
#include "internal/drivers/reolink/setup/api.h"
#include "internal/drivers/reolink/udp/transport.h"
#include "platform/net/sweep.h"
#include "platform/net/tcp.h"

namespace tarnwel::reolink::setup {
namespace {

constexpr size_t maxSSIDSize = 32;
constexpr size_t maxSSIDSizeInCode = 31;
constexpr size_t minPassphraseSize = 8;
constexpr size_t rawKeySize = 64;  // in hexadecimal digits; a passphrase is shorter
constexpr size_t numberLength = 4;

bool allBetween(std::string_view text, char first, char last) {
    return std::ranges::all_of(text, [=](char c) { return c >= first && c <= last; });
}

// The web ports take a while to open, and not at the same time. We send passwords there, so we use
// plain HTTP only after the camera has had time to open HTTPS and still doesn't offer it.
constexpr int maxWebPasses = 8;
constexpr int firstPlainPass = 7;
constexpr int maxTimeouts = 3;  // of 15 s each, since a step of the wizard has only 90 s
constexpr Duration webPause = std::chrono::seconds(2);

Result<void> explained(std::string_view what, const Result<void>& result) {
    if (!result) return Wrap(Format("reolink: {}", what), result.error());
    return {};
}

Identity identify(const Context& context, protocol::Conn& conn, const net::Address& address) {
    const auto version = protocol::ReadVersion(context, conn).value_or(protocol::Version{});
    return {address, version.Name, version.Model, version.Serial, version.Firmware};
}

Passwords likeliestFirst(State state, const std::string& password) {
    if (state == State::New) return {"", password};
    return {password, ""};
}

Result<void> checkAtHome(const net::Address& address) {
    if (address.IsPrivate() || address.IsLinkLocal()) return {};
    return Error("reolink: choose a camera on the home network");
}

// Firmware without a web API may refuse this. Whether there is one shows at the sign-in.
void openPorts(const Context& context, protocol::Conn& conn) {
    for (const char* port : {"Https", "Http", "Rtsp", "Onvif"}) {
        (void)protocol::SetPort(context, conn, port, true);
    }
}

// Stores the scheme that worked in `camera`.
Result<API> signInToWeb(const Context& context, http::Client& client, std::string_view password,
                        Camera& camera) {
    for (int pass = 1, timeouts = 0;; pass++) {
        Result<void> last;
        for (const std::string_view scheme : {"https", "http"}) {
            if (scheme == "http" && pass < firstPlainPass) break;
            API api(client, Format("{}://{}/api.cgi", scheme, driver::URLHost(camera.Addr.Text())));
            last = api.Login(context, password);
            if (last) {
                camera.Scheme = scheme;
                return api;
            }
            // Its HTTPS may only be slow, or another device may have taken the camera's place. It
            // must not get the passwords over plain HTTP.
            if (Is(last.error(), ErrTimeout) || Is(last.error(), tls::ErrCertificate)) break;
        }
        const auto& why = last.error();
        if (Is(why, ErrTimeout)) timeouts++;
        if (Is(why, protocol::ErrPassword) || Is(why, tls::ErrCertificate) ||
            pass == maxWebPasses || timeouts == maxTimeouts) {
            return Wrap("reolink: the camera's web API", why);
        }
        TRY(Sleep(context, webPause));
    }
}

// Values that the camera doesn't report stay unchanged.
void readDetails(const Context& context, API& api, Camera& camera) {
    if (const auto info = api.GetDevInfo(context)) {
        if (!info->Model.empty()) camera.Model = info->Model;
        if (!info->Name.empty()) camera.Name = info->Name;
        if (const auto serial = protocol::OwnSerial(info->Serial); !serial.empty()) {
            camera.Serial = serial;
        }
        camera.HasWiFi = info->WiFi == 1;
    }
    if (const auto link = api.GetActiveLink(context)) {
        camera.OnWiFi = SameIgnoringCase(*link, "wifi");
    }
}

// Sets the password over the camera's own protocol, unless it has signed in with it. Then a new
// login has to prove it.
Result<void> finishOverOwnProtocol(const Context& context, const Target& target, SignedIn in,
                                   const std::string& password, const Network& network) {
    if (in.Password != password) {
        TRY(explained("setting the password", protocol::SetPassword(context, *in.Conn, password)));
        in.Conn->Close();
        auto again = SignIn(context, target, {password}, network);
        if (!again) return Wrap("reolink: the camera didn't take the new password", again.error());
        in = *std::move(again);
    }
    in.Conn->Logout(context);
    return {};
}

Result<Camera> finishOverWeb(const Context& context, API& api, Camera camera,
                             std::string_view oldPassword, std::string_view password,
                             const WiFi& wifi) {
    if (oldPassword != password) {
        TRY(explained("setting the password", api.SetPassword(context, oldPassword, password)));
        TRY(explained("the camera didn't take the new password", api.Login(context, password)));
    }
    readDetails(context, api, camera);
    // Without its details, the camera would seem to have no Wi-Fi.
    if (context.Ended()) return context.Cause();
    if (camera.HasWiFi && !camera.OnWiFi && !wifi.SSID.empty()) {
        TRY(explained("giving the camera the Wi-Fi", api.SetWifi(context, wifi)));
        camera.WiFiSet = true;
    }
    return camera;
}

}  // namespace

Result<void> WiFi::Check() const {
    if (Trim(SSID).empty()) return Error("enter your Wi-Fi's name");
    if (SSID.size() > maxSSIDSize) {
        return Error("that Wi-Fi name is too long: a name has at most 32 letters");
    }
    if (!IsUtf8(SSID) || !IsUtf8(Password)) {
        return Error("the Wi-Fi name or password has characters that can't be sent");
    }
    if (Password.size() == rawKeySize && !ParseHex(Password)) {
        return Error("a 64-character Wi-Fi key must contain only hexadecimal digits");
    }
    if (!Password.empty() &&
        (Password.size() < minPassphraseSize || Password.size() > rawKeySize)) {
        return Error("a Wi-Fi password has 8 to 63 letters; check it and try again");
    }
    return {};
}

Result<std::string> WiFiQR(const WiFi& wifi, std::string_view number) {
    const auto both = wifi.SSID + wifi.Password;
    if (both.find_first_of("<>&") != std::string::npos) {
        return Error(
            "a Reolink camera can't read a Wi-Fi name or password with < > or & in it from a code");
    }
    if (!allBetween(both, ' ', '~')) {
        return Error(
            "a Reolink camera can only read plain letters, numbers and symbols from a code, not "
            "accents or emoji");
    }
    if (wifi.SSID.size() > maxSSIDSizeInCode || wifi.Password.size() > rawKeySize) {
        return Error(
            "that Wi-Fi name or password is too long for a Reolink camera to read from a code");
    }
    number = Trim(number);
    if (!number.empty() && (number.size() != numberLength || !allBetween(number, '0', '9'))) {
        return Error("the camera's number is the 4 digits printed under the code on the camera");
    }
    return Format("<QR><S>{}</S><P>{}</P>{}</QR>", wifi.SSID, wifi.Password,
                  number.empty() ? "" : Format("<C>{}</C>", number));
}

Result<std::unique_ptr<Stream>> DialCamera(const Context& context, const Target& target) {
    if (!target.UID.empty()) {
        return udp::DialUDP(context, target.Addr, target.UID);
    }
    auto stream = net::ConnectTcp(context, {target.Addr, protocol::TcpPort});
    if (!stream) return Wrap("reolink: can't reach the camera", stream.error());
    return stream;
}

Result<SignedIn> SignIn(const Context& context, const Target& target, const Passwords& passwords,
                        const Network& network) {
    Error refusal = ErrLocked;
    for (const auto& password : passwords) {
        TRY(auto stream, network.Dial(context, target));
        auto conn = protocol::NewConn(std::move(stream));
        const auto outcome = conn->Login(context, password);
        if (outcome) return SignedIn{std::move(conn), password};
        if (!Is(outcome.error(), protocol::ErrPassword)) return outcome.error();
        if (Is(outcome.error(), protocol::ErrAccountOnly)) refusal = outcome.error();
    }
    return refusal;
}

Result<std::vector<net::Address>> Find(const Context& context) {
    const auto hosts = net::OtherHosts(net::LocalNetworks());
    if (hosts.empty()) return Error("the helper isn't on a home network it can look round");
    return net::Sweep(context, hosts, protocol::TcpPort);
}

Result<Found> Probe(const Context& context, const Target& target, const Passwords& passwords,
                    const Network& network) {
    const auto in = SignIn(context, target, passwords, network);
    if (!in) {
        constexpr std::pair<const ErrorKind*, State> states[] = {
            {&ErrLocked, State::Locked},
            {&protocol::ErrAccountOnly, State::Account},
            {&protocol::ErrNoLogin, State::NoLogin},
        };
        for (const auto& [kind, state] : states) {
            if (Is(in.error(), *kind)) return Found{{target.Addr}, state, ""};
        }
        return in.error();
    }
    Found found{identify(context, *in->Conn, target.Addr),
                in->Password.empty() ? State::New : State::Password, in->Password};
    in->Conn->Logout(context);
    return found;
}

Result<Found> FindUDP(const Context& context, const std::string& uid, const Passwords& passwords) {
    TRY(auto found, udp::FindUDP(context, net::LocalNetworks(), uid));
    // Uses the connection that found the camera for the first password.
    const Network reusing{.Dial = [&](const Context& within, const Target& target) {
        return found.Stream ? std::move(found.Stream) : DialCamera(within, target);
    }};
    return Probe(context, {found.Address, uid}, passwords, reusing);
}

Result<Camera> Run(const Context& context, const Target& target, State state,
                   const std::string& password, const WiFi& wifi, const Network& network) {
    TRY(checkAtHome(target.Addr));
    TRY(protocol::CheckPlainPassword(password));

    TRY(auto in, SignIn(context, target, likeliestFirst(state, password), network));
    Camera camera{identify(context, *in.Conn, target.Addr)};
    const bool hasBattery = !target.UID.empty();
    camera.OnWiFi = hasBattery;
    // The web API gets the password in the clear, and any device can accept a login. So the camera
    // has to show first that it knows the password.
    if (hasBattery ||
        (!in.Password.empty() && !protocol::IsGenuine(context, *in.Conn, "").value_or(false))) {
        TRY(finishOverOwnProtocol(context, target, std::move(in), password, network));
        camera.Unproven = !hasBattery;
        return camera;
    }
    openPorts(context, *in.Conn);
    in.Conn->Logout(context);
    in.Conn->Close();

    const auto ownClient = network.HTTP == nullptr ? NewAPIClient() : nullptr;
    auto api = signInToWeb(context, ownClient ? *ownClient : *network.HTTP, in.Password, camera);
    if (api) {
        auto finished = finishOverWeb(context, *api, camera, in.Password, password, wifi);
        api->Logout(context);
        // Some firmware takes a new password there, and then refuses it.
        if (finished || !Is(finished.error(), protocol::ErrPassword)) return finished;
        camera.Scheme.clear();
    } else if (context.Ended() || Is(api.error(), tls::ErrCertificate)) {
        return api.error();
    }
    // Some firmware has no web API, or one that never answers or refuses every login.
    const auto passwords = api ? Passwords{password, in.Password} : Passwords{in.Password};
    TRY(auto again, SignIn(context, target, passwords, network));
    TRY(finishOverOwnProtocol(context, target, std::move(again), password, network));
    return camera;
}

}  // namespace tarnwel::reolink::setup
