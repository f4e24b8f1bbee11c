/*
 * Splits and joins "host:port" texts, and resolves host names for connecting and listening. A
 * lookup runs getaddrinfo on a detached thread, which shares a question with the caller, so the
 * caller can leave as soon as its context ends. ConnectHostPort passes the host on by name, while
 * ListenHostPort first tries the text as a literal endpoint and only then looks the name up.
 */
#include "platform/net/host_port.h"

#include <netdb.h>

#include <algorithm>
#include <system_error>
#include <thread>

#include "base/mutex.h"
#include "base/text.h"
#include "platform/net/socket.h"

namespace tarnwel::net {

// Both halves are views into `text`, which must outlive them. The last colon divides: "[::1]:80"
// gives "::1" and "80".
std::optional<HostPort> SplitHostPort(std::string_view text) {
    const auto colon = text.rfind(':');
    if (colon == text.npos) return std::nullopt;
    auto host = text.substr(0, colon);
    const auto port = text.substr(colon + 1);
    const bool brackets = host.starts_with('[') && host.ends_with(']');
    if (brackets) host = host.substr(1, host.size() - 2);
    // An address without brackets is ambiguous, so it is refused: "::1" would split into ":" and
    // "1", and the colon left in the host gives it away. Inside brackets colons are fine, but
    // further brackets are not.
    if (host.find_first_of(brackets ? "[]" : "[]:") != host.npos) return std::nullopt;
    return HostPort{host, port};
}

std::string JoinHostPort(std::string_view host, std::string_view port) {
    if (host.find(':') != host.npos) return Format("[{}]:{}", host, port);
    return Format("{}:{}", host, port);
}

std::optional<uint16_t> ParsePort(std::string_view text) {
    const auto port = ParseNumber<uint16_t>(text);
    // A failed parse holds no value and so doesn't equal 0; it is passed on as it is. Only a
    // parsed 0 has to be turned into nothing.
    return port == 0 ? std::nullopt : port;
}

namespace {

// Owned jointly by the caller and the thread, so it lives until the later of them is done. The
// host never changes and can be read without the mutex.
struct question {
    explicit question(std::string host) : host(std::move(host)) {}

    const std::string host;
    Mutex mutex;
    Condition answered;
    std::optional<Result<std::vector<Address>>> answer GUARDED_BY(mutex);
};

Result<std::vector<Address>> ask(const std::string& host) {
    addrinfo wanted{};
    // Without a socket type, getaddrinfo would list the same address once for each type.
    wanted.ai_socktype = SOCK_STREAM;
    wanted.ai_flags = AI_ADDRCONFIG;
    addrinfo* list = nullptr;
    const int code = getaddrinfo(host.c_str(), nullptr, &wanted, &list);
    if (code != 0) return Errorf("look up {}: {}", host, LowerCase(gai_strerror(code)));
    std::vector<Address> addresses;
    for (const auto* entry = list; entry != nullptr; entry = entry->ai_next) {
        socketAddress address;
        std::copy_n(reinterpret_cast<const uint8_t*>(entry->ai_addr), entry->ai_addrlen,
                    reinterpret_cast<uint8_t*>(&address.storage));
        addresses.push_back(address.read().Host);
    }
    // Each host has been copied into `addresses` by now, so nothing refers to the list any more.
    freeaddrinfo(list);
    if (addresses.empty()) return Errorf("look up {}: no address", host);
    return addresses;
}

void answer(question& asked) {
    // The slow part runs without the mutex. A waiter needs the mutex to return from its wait, so
    // holding it here would keep the waiter beyond the end of its context.
    auto addresses = ask(asked.host);
    {
        const MutexLock lock(asked.mutex);
        asked.answer = std::move(addresses);
    }
    asked.answered.NotifyAll();
}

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

Result<std::vector<Address>> LookUp(const Context& context, const std::string& host) {
    if (const auto address = Address::Parse(host)) return std::vector{*address};
    if (context.Ended()) return context.Cause();
    // Nobody joins this thread: with a silent name server it would block its owner for longer than
    // any context allows. It touches only data that it shares.
    const auto asked = std::make_shared<question>(host);
    try {
        std::thread([asked] { answer(*asked); }).detach();
    } catch (const std::system_error&) {
        return Errorf("look up {}: couldn't start a thread", host);
    }
    const MutexLock lock(asked->mutex);
    // The condition is a test of the stored answer, so an answer that came before the wait began
    // isn't missed.
    if (!asked->answered.Wait(context, asked->mutex,
                              [&]() REQUIRES(asked->mutex) { return asked->answer.has_value(); })) {
        return context.Cause();
    }
    return *asked->answer;
}

Result<std::unique_ptr<Stream>> ConnectHostPort(const Context& context, std::string_view text) {
    TRY(const auto to, parse(text));
    return ConnectTcp(context, to.host, to.port);
}

Result<std::unique_ptr<TcpListener>> ListenHostPort(const Context& context, std::string_view text) {
    // This settles literal addresses, "localhost" and ":8750" without a lookup. "nas:80" fails
    // here but still splits into a name and a port. If even that fails, the endpoint's error is
    // the one returned.
    const auto at = Endpoint::Parse(text);
    if (at) return TcpListener::Listen(*at);
    const auto named = parse(text);
    if (!named) return at.error();
    TRY(const auto addresses, LookUp(context, named->host));
    const auto ipv4 = std::ranges::find_if(addresses, &Address::Is4);
    // LookUp never succeeds with an empty list, so there is a first address to fall back on.
    return TcpListener::Listen({ipv4 == addresses.end() ? addresses.front() : *ipv4, named->port});
}

}  // namespace tarnwel::net
