#pragma once

#include <string>
#include <vector>

namespace tarnwel::helper {

// The address of the web page.
struct Where {
    std::string Host;  // the machine's name in the local network
    std::vector<std::string> Addresses;
    int WebPort = 0;      // 0: no web page
    std::string WebCert;  // the certificate's SHA-256 in hexadecimal; empty: plain HTTP
};

}  // namespace tarnwel::helper
