#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "base/clock.h"
#include "base/log.h"
#include "base/mutex.h"
#include "platform/tls/identity.h"

namespace tarnwel::webtls {

// Who the web page is.
struct Cert {
    tls::Identity TLS;
    std::string Pin;  // the certificate's fingerprint, by which the companion app knows the page
    WallTime RenewAt;
};

// The certificate in "web-tls.pem", which is made anew when it is missing, damaged or within 30
// days of its end. One from the future stays: rather, the clock isn't set yet.
Result<Cert> Load(const std::string& stateFolder, std::string_view hostName, WallTime now);

// The certificate of a program that runs for years: whoever asks after its last month has begun
// gets a new one. Any thread may call it.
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

}  // namespace tarnwel::webtls
