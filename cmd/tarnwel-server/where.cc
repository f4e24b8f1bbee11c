/*
 * Works out where others on the network can reach the web page. whereFunc splits the listening
 * address once, but the function it returns asks for the host name, the network addresses and the
 * pin at each call, so its answer follows changes. A specific host is passed on alone, while a
 * missing or unspecified one stands for the IPv4 addresses of the interfaces.
 */
#include "cmd/tarnwel-server/where.h"

#include "base/text.h"

namespace tarnwel {
namespace {

// "host:port"; the host may be a name, an address in brackets, or missing.
struct place {
    std::string Host;
    int Port = 0;
};

// "[::1]:8080" gives host ::1 and port 8080; ":8080" gives an empty host. A port that doesn't
// parse as a 16-bit number becomes 0.
place split(const std::string& address) {
    const auto colon = address.rfind(':');
    if (colon == std::string::npos) return {};
    auto host = address.substr(0, colon);
    if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
    } else if (host.find(':') != std::string::npos) {
        return {};  // an IPv6 address without a port
    }
    return {host, ParseNumber<uint16_t>(address.substr(colon + 1)).value_or(0)};
}

std::vector<std::string> addressesOf(const std::string& host) {
    const auto address = net::Address::Parse(host);
    if (address && !address->IsUnspecified()) return {address->Text()};
    if (!address && !host.empty()) return {host};
    return networkAddresses(net::Interfaces().value_or(std::vector<net::Interface>()));
}

}  // namespace

std::function<helper::Where()> whereFunc(const std::string& address,
                                         std::function<std::string()> pin) {
    return [at = split(address), pin = std::move(pin)] {
        constexpr std::string_view local = ".local";
        auto host = net::HostName();
        if (host.ends_with(local)) host.resize(host.size() - local.size());
        return helper::Where{host, addressesOf(at.Host), at.Port, pin()};
    };
}

std::vector<std::string> networkAddresses(const std::vector<net::Interface>& interfaces) {
    std::vector<std::string> found;
    for (const auto& interface : interfaces) {
        if (!interface.Up || interface.Loopback) continue;
        for (const auto& prefix : interface.Addresses) {
            const auto& address = prefix.Base;
            if (address.Is4() && !address.IsLoopback() && !address.IsLinkLocal()) {
                found.push_back(address.Text());
            }
        }
    }
    return found;
}

}  // namespace tarnwel
