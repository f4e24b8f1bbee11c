/*
 * Makes, stores and renews the self-signed certificate of the web page, and wraps a listener so
 * that one port takes TLS and plain connections alike. Load prefers the stored PEM text and falls
 * back to a new certificate, which is on disk before a caller gets it. Certificate keeps the last
 * result in memory under its mutex and goes back to Load once RenewAt has come. The wrapped
 * listener asks a callback for the identity at each Accept, so a renewed certificate can reach
 * later connections without a new listener.
 */
#include "internal/webtls/webtls.h"

#include <algorithm>
#include <chrono>

#include "base/clock.h"
#include "base/text.h"
#include "platform/crypto/secret.h"
#include "platform/crypto/x509.h"
#include "platform/files/files.h"
#include "platform/net/address.h"
#include "platform/tls/connection.h"

namespace tarnwel::webtls {
namespace {

using days = std::chrono::duration<int64_t, std::ratio<86400>>;

constexpr days lifetime(3650);
// Subtracted from the certificate's end in parse: of 3650 days, 3620 pass before a renewal is due.
constexpr days renewal(30);
constexpr std::chrono::hours retry(1);  // after a failed renewal

// Capital letters fail here, so the caller must lower them first.
bool isLabel(std::string_view part) {
    const auto allowed = [](char letter) {
        return (letter >= 'a' && letter <= 'z') || (letter >= '0' && letter <= '9') ||
               letter == '-';
    };
    return !part.empty() && part.size() <= 63 && part.front() != '-' && part.back() != '-' &&
           std::all_of(part.begin(), part.end(), allowed);
}

// The host name without ".local", if a certificate can contain it, or "".
std::string validName(std::string_view hostName) {
    auto name = LowerCase(hostName);
    constexpr std::string_view local = ".local";
    // The letters are lower-case by now, so "Printer.LOCAL" becomes "printer" too. "my_host" fails
    // at its underscore and gives "".
    if (name.ends_with(local)) name.resize(name.size() - local.size());
    const auto parts = Split(name, '.');
    const bool valid = name.size() <= 253 && std::all_of(parts.begin(), parts.end(), isLabel);
    return valid ? name : "";
}

std::string generate(std::string_view hostName, WallTime now) {
    crypto::CertificateRequest request;
    request.CommonName = "Tarnwel Helper";
    request.Organization = "Tarnwel";
    request.DnsNames = {"localhost"};
    // A host name that doesn't fit costs only its own two entries: the page can still be reached
    // as localhost and by the loopback addresses.
    if (const auto name = validName(hostName); !name.empty()) {
        request.DnsNames.push_back(name);
        request.DnsNames.push_back(name + ".local");
    }
    for (const auto& address : {net::Address::Loopback4(), net::Address::Loopback6()}) {
        request.Addresses.push_back(Copy(address.Octets()));
    }
    // A client whose clock is up to an hour behind still finds a new certificate valid.
    request.NotBefore = now - std::chrono::hours(1);
    request.NotAfter = now + lifetime;
    const auto key = crypto::P256Key::Generate();
    // Certificate and key go into one text, so a single write stores both and they can't get
    // separated.
    return crypto::ToPem("CERTIFICATE", crypto::SelfSigned(key, request)) + key.Pem();
}

Result<Cert> parse(std::string_view pem) {
    TRY(auto identity, tls::Identity::FromPem(pem));
    TRY(const auto leaf, crypto::Certificate::Parse(identity.Certificate()));
    auto pin = tls::Fingerprint(identity.Certificate());
    // The fingerprint is taken above because this line moves the identity away.
    return Cert{std::move(identity), std::move(pin), leaf.NotAfter - renewal};
}

Result<Cert> renew(const std::string& path, std::string_view hostName, WallTime now) {
    const auto pem = generate(hostName, now);
    // The write comes first. If it fails, the new certificate is dropped, so no pin goes out that
    // the next start couldn't find again.
    TRY(files::Write(path, AsBytes(pem), files::Rights::Private));
    return parse(pem);
}

class sniffer final : public net::TcpListener {
public:
    sniffer(std::unique_ptr<net::TcpListener> listener, std::function<tls::Identity()> identity)
        : listener(std::move(listener)), identity(std::move(identity)) {}

    Result<std::unique_ptr<Stream>> Accept(const Context& context) override {
        TRY(auto stream, listener->Accept(context));
        // The identity is fetched after the wait for a client, so it is the one in force when the
        // connection arrives.
        return tls::AcceptEither(std::move(stream), identity());
    }
    void Close() override { listener->Close(); }
    net::Endpoint Local() const override { return listener->Local(); }

private:
    const std::unique_ptr<net::TcpListener> listener;
    const std::function<tls::Identity()> identity;
};

}  // namespace

Result<Cert> Load(const std::string& stateFolder, std::string_view hostName, WallTime now) {
    now = std::max(now, EarliestPresent);  // before the clock is set, the pin must not change
    const auto path = files::Join(stateFolder, "web-tls.pem");
    const auto wrap = [](const Error& error) { return Wrap("web page certificate", error); };
    auto stored = files::Read(path);
    if (stored) {
        // The text holds the private key, so the wiper covers the buffer until this block ends, by
        // whichever way it is left.
        const crypto::Wiper wiper(*stored);
        auto cert = parse(AsText(*stored));
        // A damaged or ageing certificate is no error: control falls through to the renewal, which
        // overwrites the file.
        if (cert && now < cert->RenewAt) return cert;
    } else if (!Is(stored.error(), system::ErrNotFound)) {
        // Any other read error stops here. A new certificate could replace a good file that just
        // can't be read now, and would change the pin.
        return wrap(stored.error());
    }
    auto renewed = renew(path, hostName, now);
    if (!renewed) return wrap(renewed.error());
    return renewed;
}

Result<std::unique_ptr<Certificate>> Certificate::Open(std::string stateFolder,
                                                       std::string hostName, Clock& clock,
                                                       Logf logf) {
    TRY(auto cert, Load(stateFolder, hostName, clock.Now().Wall));
    return std::unique_ptr<Certificate>(new Certificate(std::move(stateFolder), std::move(hostName),
                                                        clock, std::move(logf), std::move(cert)));
}

Cert Certificate::Current() {
    const auto now = clock.Now().Wall;
    // The lock is held during Load as well, so when several callers come at once, one renews and
    // the others then find the new RenewAt.
    const MutexLock lock(mutex);
    if (now < cert.RenewAt) return cert;
    if (auto renewed = Load(stateFolder, hostName, now)) {
        cert = *std::move(renewed);
        logf("the web page has a new certificate");
    } else {
        // Calls within the next hour return the old certificate at once and leave the disk alone.
        // This delay exists in memory only.
        cert.RenewAt = now + retry;
        logf("{}; the web page keeps its old certificate", renewed.error());
    }
    return cert;
}

std::unique_ptr<net::TcpListener> Sniff(std::unique_ptr<net::TcpListener> listener,
                                        std::function<tls::Identity()> identity) {
    return std::make_unique<sniffer>(std::move(listener), std::move(identity));
}

}  // namespace tarnwel::webtls
