#include "platform/net/host_port.h"

#include "base/text.h"
#include "platform/net/tcp.h"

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
    uint64_t port = 0;
    if (!ParseNumber(text, port) || port < 1 || port > UINT16_MAX) return std::nullopt;
    return static_cast<uint16_t>(port);
}

Result<std::unique_ptr<Stream>> ConnectHostPort(const Context& context, std::string_view text) {
    const auto halves = SplitHostPort(text);
    const auto port = halves ? ParsePort(halves->Port) : std::nullopt;
    if (!halves || !port) return Error(Quote(text) + " is not an address with a port");
    return ConnectTcp(context, std::string(halves->Host), *port);
}

}  // namespace tarnwel::net
