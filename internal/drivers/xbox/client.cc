/*
 * Asks a console over UDP whether it runs, and sends the packet that turns it on. Discover and
 * PowerOn each dial a socket of their own, which goes away when they return, so calls share no
 * state. Discover repeats its request until a datagram parses, an error comes or the context ends.
 * PowerOn waits for no reply.
 */
#include "internal/drivers/xbox/client.h"

#include <algorithm>
#include <array>

#include "base/cursor.h"
#include "base/text.h"
#include "platform/net/host_port.h"
#include "platform/net/udp.h"
#include "platform/net/wake.h"

namespace tarnwel::xbox {
namespace {

constexpr uint16_t discoveryRequest = 0xdd00;
constexpr uint16_t discoveryResponse = 0xdd01;
constexpr uint16_t powerOnRequest = 0xdd02;
constexpr uint16_t minVersion = 0;
// The request offers versions 0 to 2, but an answer counts only with one of the two ends: 1 is
// refused.
constexpr uint16_t maxVersion = 2;
constexpr uint16_t clientType = 3;

constexpr ErrorKind errShort{"xbox: short discovery response"};

constexpr size_t maxDatagramSize = 2048;
constexpr auto repeatPeriod = std::chrono::milliseconds(300);  // a datagram may get lost

// Doesn't look for failure itself: the caller checks Failed() once, after the last field.
std::string readText(Cursor& in) {
    const auto text = in.Text(in.Big<uint16_t>());
    in.Skip(1);
    return std::string(text);
}

Bytes packetOf(uint16_t type, ByteView payload) {
    Bytes packet;
    // The cast gives the three words one type, which the list in the loop needs, and a width of
    // two octets. The length leaves out the six octets of the header.
    const auto length = static_cast<uint16_t>(payload.size());
    for (const auto word : {type, length, minVersion}) AppendBig(packet, word);
    Append(packet, payload);
    return packet;
}

// type(2) length(2) version(2)   flags(4) client type(2) min version(2) max version(2)
Bytes discoveryPacket() {
    Bytes payload;
    AppendBig(payload, uint32_t{0});
    for (const auto word : {clientType, minVersion, maxVersion}) AppendBig(payload, word);
    return packetOf(discoveryRequest, payload);
}

// type(2) length(2) version(2)   Live ID
Bytes powerOnPacket(std::string_view liveID) {
    Bytes payload;
    // For a Live ID of 16 characters the payload has 2 + 16 + 1 = 19 octets, so the header says
    // 0x0013.
    AppendBig(payload, static_cast<uint16_t>(liveID.size()));
    Append(payload, AsBytes(liveID));
    payload.push_back(0);
    return packetOf(powerOnRequest, payload);
}

// A socket that receives only from the console.
struct link {
    std::unique_ptr<net::UdpSocket> socket;
    net::Endpoint console;

    Result<void> send(ByteView packet) const { return socket->Send(packet, console); }

    // Drops datagrams that don't parse and keeps waiting, so that a stray one neither counts as an
    // answer nor ends the question. A socket error does end it.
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
    // The local address follows the family of the console's, since an IPv4 socket can't send to an
    // IPv6 peer.
    const auto any = console.Host.Is4() ? net::Address::Any4() : net::Address::Any6();
    TRY(auto socket, net::UdpSocket::Open({.Bind = {any}, .Peer = console, .HearRefusals = true}));
    return link{std::move(socket), console};
}

}  // namespace

// type(2) length(2) version(2)   flags(4) unused(2) name UUID last error(4) length(2) certificate
Result<Discovery> ParseDiscovery(ByteView datagram) {
    Cursor header(datagram);
    const auto type = header.Big<uint16_t>();
    const auto length = header.Big<uint16_t>();
    const auto version = header.Big<uint16_t>();
    if (header.Failed()) return errShort;
    if (type != discoveryResponse) {
        return Errorf("xbox: message type {:#06x}, not a discovery response", type);
    }
    if (version != minVersion && version != maxVersion) {
        return Errorf("xbox: discovery version {}", version);
    }

    // From here the stated length is the limit: octets after it are ignored, and a field that runs
    // past it fails.
    Cursor in(header.Take(length));
    Discovery found;
    found.Flags = in.Big<uint32_t>();
    in.Skip(2);
    found.Name = readText(in);
    found.UUID = readText(in);
    found.LastError = in.Big<uint32_t>();
    in.Skip(in.Big<uint16_t>());
    if (in.Failed()) return errShort;
    return found;
}

Result<Discovery> Discover(const Context& context, std::string_view address) {
    TRY(const auto to, dial(context, address));
    while (!context.Ended()) {
        TRY(to.send(discoveryPacket()));
        // A round lasts 300 ms at most, so within a limit of 1 s the request goes out at 0, 300,
        // 600 and 900 ms.
        auto found = to.awaitDiscovery(Scope(context, repeatPeriod));
        // Only the timeout of a round leads to another request; any other error returns at once.
        if (found || !Is(found.error(), ErrTimeout)) return found;
    }
    return Is(context.Cause(), ErrTimeout) ? ErrNoAnswer : context.Cause();
}

Result<void> PowerOn(const Context& context, std::string_view address, std::string_view liveID) {
    TRY(const auto to, dial(context, address));
    const auto packet = powerOnPacket(liveID);
    // A failure here is the caller's failure, while that of the broadcast below is dropped.
    TRY(to.send(packet));
    // A sleeping console may not answer ARP, so that only broadcasts reach it. Other consoles
    // ignore them: the Live ID isn't theirs.
    (void)net::Broadcast(packet, to.console);
    return {};
}

}  // namespace tarnwel::xbox
