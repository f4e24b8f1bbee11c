/*
 * Chooses the network interface that the server uses, notices when another one suits better, and
 * works out the addresses where others reach the server. leadsHome decides which interfaces are
 * usable at all and rank puts them in order; pickInterface combines the two. awaitInterface and
 * awaitOtherInterface ask again whenever the system's interfaces change. Nothing is remembered
 * between calls.
 */
#include "cmd/tarnwel-server/network.h"

#include <algorithm>
#include <tuple>

#include "base/text.h"
#include "base/wait.h"
#include "platform/mdns/service.h"
#include "platform/net/host_port.h"

namespace tarnwel {
namespace {

// A kind of its own, so that awaitInterface can tell a lack that may pass from an error that
// waiting won't mend.
constexpr ErrorKind errNoneUsable{"no usable network interface; pass -iface"};

// Recognises names from Docker, Podman, LXC, LXD, Incus, libvirt and VirtualBox. A "br0" or
// "br-lan" is a person's own bridge.
bool leadsToGuests(std::string_view name) {
    if (name.starts_with("br-")) {
        // Docker names its bridges with 12 hex digits, which are 6 bytes, as in "br-0a1b2c3d4e5f".
        // "lan" isn't hex, gives no bytes and so doesn't match.
        return ParseHex(name.substr(3)).value_or(Bytes()).size() == 6;
    }
    constexpr std::string_view beginnings[] = {"docker", "veth",    "podman", "cni-podman", "lxcbr",
                                               "lxdbr",  "incusbr", "virbr",  "vboxnet"};
    return std::ranges::any_of(beginnings, [&](auto start) { return name.starts_with(start); });
}

bool leadsHome(const net::Interface& interface) {
    if (!interface.Up || interface.Loopback || interface.PointToPoint || !interface.Multicast ||
        interface.HardwareAddress.empty() || leadsToGuests(interface.Name)) {
        return false;
    }
    // An interface with only IPv6 isn't picked by itself, but -iface can still name it.
    return std::ranges::any_of(mdns::InterfaceAddrs(interface), &net::Address::Is4);
}

// The lowest one leads to the home's phones. An internet provider's network has public addresses,
// and a network of this machine's own, such as one for cameras, leads nowhere else.
auto rank(const net::Interface& interface) {
    const bool isPrivate = std::ranges::any_of(interface.Addresses, [](const net::Prefix& own) {
        return own.Base.Is4() && own.Base.IsPrivate();
    });
    // Tuples compare from the left and false comes first. A private network without the default
    // route (false, false, true) thus beats a public one with it (false, true, false), and a
    // tunnel comes after everything else.
    return std::tuple(interface.Tunnel, !isPrivate, !interface.DefaultRoute);
}

bool shareSubnet(const net::Interface& one, const net::Interface& other) {
    return std::ranges::any_of(one.Addresses, [&](const net::Prefix& subnet) {
        return subnet.Base.Is4() && std::ranges::any_of(other.Addresses, [&](const auto& own) {
                   return subnet.Contains(own.Base);
               });
    });
}

// Where others on the network reach a server that listens at this host, or at all addresses.
std::vector<std::string> addressesOf(const std::string& host) {
    const auto address = net::Address::Parse(host);
    if (address && !address->IsUnspecified()) return {address->Text()};
    // A host name is given back as it is, without looking it up.
    if (!address && !host.empty()) return {host};
    std::vector<std::string> found;
    for (const auto& interface : net::Interfaces().value_or(std::vector<net::Interface>())) {
        if (!interface.Up || interface.Loopback) continue;
        for (const auto& own : mdns::InterfaceAddrs(interface)) {
            // Link-local addresses are left out, as are those of IPv6.
            if (own.Is4() && !own.IsLinkLocal()) found.push_back(own.Text());
        }
    }
    return found;
}

}  // namespace

Result<net::Interface> pickInterface(const std::string& name) {
    TRY(auto all, net::Interfaces());
    // Stable, so that interfaces of equal rank keep the system's order and the choice doesn't jump
    // between calls.
    if (name.empty()) std::ranges::stable_sort(all, {}, rank);
    const auto found = std::find_if(all.begin(), all.end(), [&](const net::Interface& candidate) {
        // A given name is taken at its word, even if the interface is down or leads to containers.
        return name.empty() ? leadsHome(candidate) : candidate.Name == name;
    });
    if (found != all.end()) return *found;
    if (name.empty()) return errNoneUsable;
    return Error("no such network interface: " + name);
}

// Gives nothing if no interface is usable, if the best one is already in use, or if the present
// one is just as good and on the same subnet. If the present one is gone or no longer usable, the
// best one wins.
std::optional<std::string> findOther(const std::string& name) {
    const auto now = pickInterface(name);
    const auto best = pickInterface("");
    if (!best || best->Name == name) return std::nullopt;
    // Ethernet and Wi-Fi of one home: a link that comes and goes must not cause restarts.
    const bool stays =
        now && leadsHome(*now) && rank(*now) == rank(*best) && shareSubnet(*now, *best);
    return stays ? std::nullopt : std::optional(best->Name);
}

Result<net::Interface> awaitInterface(const Context& context, const std::string& name,
                                      const Logf& logf) {
    Signal changed;
    std::unique_ptr<net::InterfaceWatch> watch;
    while (true) {
        auto picked = pickInterface(name);
        // Returns an interface that has an address, or an error such as an unknown name. An
        // interface without an address, or none usable, means waiting.
        if (picked ? !mdns::InterfaceAddrs(*picked).empty() : !Is(picked.error(), errNoneUsable)) {
            return picked;
        }
        if (watch) {
            TRY(changed.Wait(context));
            continue;
        }
        logf(name.empty() ? "waiting for a network interface with an IPv4 address; if there is "
                            "only IPv6, choose one with -iface"
                          : "waiting for an address of the network interface " + name);
        // The loop picks once more after this and before its first wait, so a change between the
        // first look and the start of the watch isn't missed. It also means that the message is
        // logged only once.
        TRY(watch, net::InterfaceWatch::Start(context, [&] { changed.Set(); }));
    }
}

Result<std::string> awaitOtherInterface(const Context& context, const std::string& name) {
    Signal changed;
    TRY(const auto watch, net::InterfaceWatch::Start(context, [&] { changed.Set(); }));
    while (true) {
        if (findOther(name)) {
            // Only a change that still holds after ten seconds counts. The second look gives the
            // answer, since another interface may be the best by then.
            if (!Sleep(context, std::chrono::seconds(10))) return context.Cause();
            if (auto other = findOther(name)) return *std::move(other);
        }
        TRY(changed.Wait(context));
    }
}

std::string macID(const net::Interface& interface) {
    // Other lengths give no ID, and callers must expect "".
    if (interface.HardwareAddress.size() != 6) return "";
    const auto id = mdns::HostFromMAC(interface.HardwareAddress);
    return id == "020000000000" ? "" : id;  // some systems show this to hide the real address
}

std::string pageAddress(net::Endpoint page, const net::Interface& interface) {
    if (page.Host.IsUnspecified()) {
        const auto own = mdns::InterfaceAddrs(interface);
        const auto usual = std::ranges::find_if(own, &net::Address::Is4);
        if (usual == own.end()) return "";
        page.Host = *usual;
    }
    return "http://" + page.Text();
}

std::function<helper::Where()> whereFunc(const std::string& address,
                                         std::function<std::string()> pin) {
    // The address is split once, and the host is copied because `address` may be gone when the
    // function runs. ":8740" gives an empty host, which means all addresses. One that can't be
    // split gives port 0.
    const auto at = net::SplitHostPort(address).value_or(net::HostPort());
    return [host = std::string(at.Host), port = ParseNumber<uint16_t>(at.Port).value_or(0),
            pin = std::move(pin)] {
        constexpr std::string_view local = ".local";
        // The name, the addresses and the PIN are asked for at each call, as they can change while
        // the server runs. "attic.local" becomes "attic".
        auto name = net::HostName();
        if (name.ends_with(local)) name.resize(name.size() - local.size());
        return helper::Where{name, addressesOf(host), port, pin()};
    };
}

}  // namespace tarnwel
