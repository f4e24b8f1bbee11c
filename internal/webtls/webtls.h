#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/log.h"
#include "base/mutex.h"
#include "platform/net/tcp.h"
#include "platform/tls/identity.h"

namespace tarnwel::webtls {

// The identity of the web page.
struct Cert {
    tls::Identity TLS;
    std::string Pin;  // the certificate's fingerprint; the companion app recognises the page by it
    WallTime RenewAt;
};

// The certificate in "web-tls.pem". A new one is made if it is missing, damaged or ends within 30
// days. One with a start in the future stays, since the clock may not be set yet.
Result<Cert> Load(const std::string& stateFolder, std::string_view hostName, WallTime now);

// The certificate of a program that runs for years. In the certificate's last month, the next
// caller gets a new one. Any thread may call it.
class Certificate {
public:
    static Result<std::unique_ptr<Certificate>> Open(std::string stateFolder, std::string hostName,
                                                     Clock& clock, Logf logf);

    Cert Current();

private:
    Certificate(std::string stateFolder, std::string hostName, Clock& clock, Logf logf, Cert cert)
        : stateFolder(std::move(stateFolder)),
          hostName(std::move(hostName)),
          clock(clock),
          logf(std::move(logf)),
          cert(std::move(cert)) {}

    const std::string stateFolder;
    const std::string hostName;
    Clock& clock;
    const Logf logf;

    Mutex mutex;
    Cert cert GUARDED_BY(mutex);
};

// A listener whose port accepts both HTTPS and plain HTTP. The client's first octet tells which it
// is. Accept doesn't wait for it: the first read from the connection does, so a silent client
// delays nobody else. That reader also sets the timeout, as http::Server does for a first request.
// `identity` is called for each connection.
std::unique_ptr<net::TcpListener> Sniff(std::unique_ptr<net::TcpListener> listener,
                                        std::function<tls::Identity()> identity);

}  // namespace tarnwel::webtls
