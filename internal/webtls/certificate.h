#pragma once

#include <string>
#include <string_view>

#include "base/clock.h"
#include "platform/tls/identity.h"

namespace tarnwel::webtls {

// Who the web page is.
struct Cert {
    tls::Identity TLS;
    std::string Pin;  // the certificate's fingerprint, by which the companion app knows the page
};

// The certificate in "web-tls.pem", which is made anew when it is missing, damaged, not valid yet
// or within 30 days of its end.
Result<Cert> Load(const std::string& stateFolder, std::string_view hostName, WallTime now);

}  // namespace tarnwel::webtls
