/*
 * Checks and converts the addresses of devices. CheckHost tries the text as an IP address first
 * and returns its canonical form; only what fails there is judged as a host name.
 */
#include "internal/driver/kit/host.h"

#include <optional>

#include "base/text.h"
#include "platform/net/neighbors.h"

namespace tarnwel::driver {
namespace {

bool isSafeName(std::string_view name) {
    constexpr std::string_view refused = " :/?#@\\";
    return !name.empty() && !HasControl(name) && name.find_first_of(refused) == name.npos;
}

// Keeps the zone as typed: its interface need not exist now.
std::optional<std::string> canonical(std::string_view text) {
    // "fe80::1%eth7" splits into "fe80::1" and "%eth7". Without a '%' the whole text is `bare` and
    // the zone is empty.
    const auto bare = text.substr(0, text.find('%'));
    const auto zone = text.substr(bare.size());
    const bool six = bare.find(':') != std::string_view::npos;
    const auto address = net::Address::Parse(bare);
    if (!address) return std::nullopt;
    // A zone needs an address with a colon and a name after the '%', so "fe80::1%" is refused.
    if (!zone.empty() && (!six || !isSafeName(zone.substr(1)))) return std::nullopt;
    return Format("{}{}{}", six && address->Is4() ? "::ffff:" : "", address->Text(), zone);
}

}  // namespace

Result<std::string> CheckHost(std::string_view typed, std::string_view whenEmpty) {
    const auto text = Trim(typed);
    if (text.empty()) return Error(std::string(whenEmpty));
    if (auto address = canonical(text)) return *std::move(address);
    if (!isSafeName(text) || text[0] == '-') return Error(Quote(text) + " isn't an IP address");
    return std::string(text);
}

std::string URLHost(std::string_view host) {
    if (host.find(':') == host.npos) return std::string(host);
    return Format("[{}]", PercentEncode(host, ":"));
}

std::string NeighborMAC(std::string_view host) {
    std::string mac;
    for (const auto& neighbor : net::ARP()) {
        if (neighbor.IP.Text() == host) mac = neighbor.MAC;
    }
    // Empty if no entry matches; the last one wins if several do.
    return mac;
}

bool IsIP(std::string_view text) {
    return text.find('%') == std::string_view::npos && net::Address::Parse(text);
}

}  // namespace tarnwel::driver
