/*
 * Turns the configured STUN and TURN URLs into server records and makes the connections to them.
 * parseServers checks the URLs and keeps the usable ones; for those, lookUpServer finds addresses,
 * while connectServer opens a TCP or TLS stream. readFrame then cuts such a stream into the
 * relay's messages.
 */
#include "media/webrtc/servers.h"

#include <algorithm>

#include "base/text.h"
#include "platform/net/host_port.h"
#include "platform/net/tcp.h"
#include "platform/tls/connection.h"

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

constexpr Duration lookUpTimeout = 2s;
constexpr Duration connectTimeout = 4s;
constexpr uint16_t plainPort = 3478;
constexpr uint16_t securePort = 5349;
constexpr size_t maxServers = 16;

struct scheme {
    std::string_view prefix;
    bool relays;
    bool secure;
};

// The colon is part of the prefix, so "stun:" doesn't match a "stuns:" URL and the order is free.
constexpr scheme schemes[] = {{"stun:", false, false},
                              {"stuns:", false, true},
                              {"turn:", true, false},
                              {"turns:", true, true}};

// Without a port the scheme's default applies, but a port that can't be parsed makes the whole URL
// invalid. For example, "turns:relay:443?transport=tcp" gives a relay over TLS at host relay, port
// 443.
std::optional<server> parseURL(std::string_view url) {
    const auto* kind = std::ranges::find_if(
        schemes, [&](const scheme& one) { return url.starts_with(one.prefix); });
    if (kind == std::end(schemes)) return std::nullopt;
    auto host = url.substr(0, url.find('?')).substr(kind->prefix.size());
    std::optional<uint16_t> port = kind->secure ? securePort : plainPort;
    if (const auto halves = net::SplitHostPort(host)) {
        host = halves->Host;
        port = net::ParsePort(halves->Port);
    } else if (host.starts_with('[') && host.ends_with(']')) {
        host = host.substr(1, host.size() - 2);
    }
    if (host.empty() || !port) return std::nullopt;
    auto over = url.ends_with("?transport=tcp") ? server::carrier::tcp : server::carrier::udp;
    // The secure schemes use TLS whatever the query says; parseServers sorts out the ones that
    // asked for UDP.
    if (kind->secure) over = server::carrier::tls;
    return server{kind->relays, over, std::string(host), *port};
}

}  // namespace

// One unreadable URL fails the whole list, even after maxServers is reached, while usable servers
// beyond that number are dropped quietly. The URLs of an entry share its credentials.
Result<std::vector<server>> parseServers(const std::vector<Server>& servers) {
    std::vector<server> parsed;
    for (const auto& entry : servers) {
        for (const auto& url : entry.URLs) {
            auto one = parseURL(url);
            if (!one) return Errorf("webrtc: {} is no STUN or TURN address", QuoteStart(url, 80));
            const bool overDTLS = one->over == server::carrier::tls && url.ends_with("=udp");
            if (overDTLS || (!one->relays && one->over != server::carrier::udp)) continue;
            one->credentials = {entry.Username, entry.Password};
            if (parsed.size() < maxServers) parsed.push_back(*std::move(one));
        }
    }
    return parsed;
}

std::vector<net::Endpoint> lookUpServer(const Context& context, const server& which) {
    const Scope limited(context, lookUpTimeout);
    std::vector<net::Endpoint> found;
    for (const auto& address :
         net::LookUp(limited, which.host).value_or(std::vector<net::Address>())) {
        // Takes the first address and then the first of the other family: of two IPv4 addresses
        // and an IPv6 one, the first and the third. A failed lookup leaves the list empty.
        if (found.empty() || (found.size() == 1 && found[0].Host.Is4() != address.Is4())) {
            found.push_back({address, which.port});
        }
    }
    return found;
}

Result<std::unique_ptr<Stream>> connectServer(const Context& context, const server& which) {
    // One time limit covers both the TCP connection and the TLS handshake.
    const Scope limited(context, connectTimeout);
    TRY(auto plain, net::ConnectTcp(limited, which.host, which.port));
    // Whatever isn't plain TCP gets TLS here, so don't pass a server that is reached over UDP.
    if (which.over == server::carrier::tcp) return plain;
    TRY(auto secure, tls::Connect(limited, std::move(plain), {.Host = which.host}));
    return std::unique_ptr<Stream>(std::move(secure));
}

Result<Bytes> readFrame(const Context& context, Stream& relay) {
    Bytes frame(turn::FrameHeadSize);
    TRY(ReadFull(context, relay, frame));
    // FrameSize counts the head too; the resize keeps the head and makes room for the rest.
    frame.resize(turn::FrameSize(frame));
    TRY(ReadFull(context, relay, std::span(frame).subspan(turn::FrameHeadSize)));
    return frame;
}

}  // namespace tarnwel::webrtc
