#include "internal/drivers/xbox/client.h"

#include <algorithm>
#include <array>

#include "base/text.h"
#include "platform/net/host_port.h"
#include "platform/net/udp.h"
#include "platform/net/wake.h"

namespace tarnwel::xbox {
namespace {

constexpr int powerOnPackets = 3;
constexpr size_t maxDatagramSize = 2048;
constexpr auto repeatPeriod = std::chrono::milliseconds(300);  // a datagram may get lost

// A socket that receives only from the console.
struct link {
    std::unique_ptr<net::UdpSocket> socket;
    net::Endpoint console;

    Result<void> send(ByteView packet) const { return socket->Send(packet, console); }

    Result<Discovery> awaitDiscovery(const Context& context) const {
        std::array<uint8_t, maxDatagramSize> buffer;
        while (!context.Ended()) {
            TRY(const auto came, socket->Receive(context, buffer));
            if (auto found = ParseDiscovery(std::span(buffer).first(came.Length))) return found;
        }
        return context.Cause();
    }
};

Result<link> dial(const Context& context, std::string_view address) {
    const auto halves = net::SplitHostPort(address);
    const auto port = halves ? net::ParsePort(halves->Port) : std::nullopt;
    if (!halves || !port) return Error(Quote(address) + " is not an address with a port");
    TRY(const auto hosts, net::LookUp(context, std::string(halves->Host)));

    // UDP has no failure that would make us try the next address, and consoles always listen on
    // IPv4.
    const auto four = std::ranges::find_if(hosts, &net::Address::Is4);
    const net::Endpoint console{four == hosts.end() ? hosts.front() : *four, *port};
    const auto any = console.Host.Is4() ? net::Address::Any4() : net::Address::Any6();
    TRY(auto socket, net::UdpSocket::Open({.Bind = {any}, .Peer = console, .HearRefusals = true}));
    return link{std::move(socket), console};
}

}  // namespace

Result<Discovery> Discover(const Context& context, std::string_view address) {
    TRY(const auto to, dial(context, address));
    while (!context.Ended()) {
        TRY(to.send(DiscoveryRequest()));
        auto found = to.awaitDiscovery(Scope(context, repeatPeriod));
        if (found || !Is(found.error(), ErrTimeout)) return found;
    }
    return Is(context.Cause(), ErrTimeout) ? ErrNoAnswer : context.Cause();
}

Result<void> PowerOn(const Context& context, std::string_view address, std::string_view liveID) {
    TRY(const auto to, dial(context, address));
    const auto packet = PowerOnPacket(liveID);
    TRY(to.send(packet));
    // A starting console may refuse a packet, which makes the next send fail.
    for (int i = 1; i < powerOnPackets; i++) (void)to.send(packet);
    // A sleeping console may not answer ARP, so that only broadcasts reach it. Other consoles ignore
    // them: the Live ID isn't theirs.
    (void)net::Broadcast(packet, to.console);
    return {};
}

}  // namespace tarnwel::xbox
