#include "platform/net/host_port.h"

#include <algorithm>

#include "base/text.h"
#include "platform/net/lookup.h"

namespace tarnwel::net {

std::optional<HostPort> SplitHostPort(std::string_view text) {
    const auto colon = text.rfind(':');
    if (colon == text.npos) return std::nullopt;
    auto host = text.substr(0, colon);
    const auto port = text.substr(colon + 1);
    const bool brackets = host.starts_with('[') && host.ends_with(']');
    if (brackets) host = host.substr(1, host.size() - 2);
    if (host.find_first_of(brackets ? "[]" : "[]:") != host.npos) return std::nullopt;
    return HostPort{host, port};
}

std::string JoinHostPort(std::string_view host, std::string_view port) {
    if (host.find(':') != host.npos) return Format("[{}]:{}", host, port);
    return Format("{}:{}", host, port);
}

std::optional<uint16_t> ParsePort(std::string_view text) {
    const auto port = ParseNumber<uint16_t>(text);
    return port == 0 ? std::nullopt : port;
}

namespace {

struct place {
    std::string host;
    uint16_t port;
};

Result<place> parse(std::string_view text) {
    const auto halves = SplitHostPort(text);
    const auto port = halves ? ParsePort(halves->Port) : std::nullopt;
    if (!halves || !port) return Error(Quote(text) + " is not an address with a port");
    return place{std::string(halves->Host), *port};
}

}  // namespace

Result<std::unique_ptr<Stream>> ConnectHostPort(const Context& context, std::string_view text) {
    TRY(const auto to, parse(text));
    return ConnectTcp(context, to.host, to.port);
}

Result<std::unique_ptr<TcpListener>> ListenHostPort(const Context& context, std::string_view text) {
    const auto at = Endpoint::Parse(text);
    if (at) return TcpListener::Listen(*at);
    const auto named = parse(text);
    if (!named) return at.error();
    TRY(const auto addresses, LookUp(context, named->host));
    const auto ipv4 = std::ranges::find_if(addresses, &Address::Is4);
    return TcpListener::Listen({ipv4 == addresses.end() ? addresses.front() : *ipv4, named->port});
}

}  // namespace tarnwel::net
