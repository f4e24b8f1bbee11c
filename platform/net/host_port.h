#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/net/tcp.h"

// Hosts by their names, and "host:port" as a text. An IPv6 address stands in brackets there.
namespace tarnwel::net {

struct HostPort {
    std::string_view Host;  // without its brackets
    std::string_view Port;
};

// Checks neither half. Returns nothing for a host alone: "nas", "::1", "[::1]".
std::optional<HostPort> SplitHostPort(std::string_view text);
std::string JoinHostPort(std::string_view host, std::string_view port);

std::optional<uint16_t> ParsePort(std::string_view text);  // 1 to 65535

// The addresses of a host, at least one, in the order in which to try them. If `host` is an
// address, returns just that.
Result<std::vector<Address>> LookUp(const Context& context, const std::string& host);

// Like ConnectTcp.
Result<std::unique_ptr<Stream>> ConnectHostPort(const Context& context, std::string_view text);

// Like TcpListener::Listen. ":8750" is every address. A name is resolved to one address, an IPv4
// one if there is any.
Result<std::unique_ptr<TcpListener>> ListenHostPort(const Context& context, std::string_view text);

}  // namespace tarnwel::net
