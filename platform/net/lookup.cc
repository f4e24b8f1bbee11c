/*
 * Resolves a host name while respecting the caller's context, which getaddrinfo itself knows
 * nothing about. LookUp returns a literal address at once; otherwise it starts a detached thread
 * and waits for the answer or the end of the context. The two meet only in a shared question,
 * whose mutex guards the answer.
 */
#include "platform/net/lookup.h"

#include <netdb.h>

#include <algorithm>
#include <memory>
#include <optional>
#include <system_error>
#include <thread>

#include "base/mutex.h"
#include "base/text.h"
#include "platform/net/socket.h"

namespace tarnwel::net {

namespace {

// Held through a shared pointer by both sides: a caller that gives up leaves the thread a valid
// place for its late answer.
struct question {
    explicit question(std::string host) : host(std::move(host)) {}

    const std::string host;
    Mutex mutex;
    Condition answered;
    std::optional<Result<std::vector<Address>>> answer GUARDED_BY(mutex);
};

Result<std::vector<Address>> ask(const std::string& host) {
    addrinfo wanted{};
    wanted.ai_socktype = SOCK_STREAM;
    // Leaves out IPv4 or IPv6 results when the machine has no address of that family.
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
    freeaddrinfo(list);
    if (addresses.empty()) return Errorf("look up {}: no address", host);
    return addresses;
}

void answer(question& asked) {
    // Asked before the mutex is taken, since a caller whose context has ended must get the mutex
    // back to return.
    auto addresses = ask(asked.host);
    {
        const MutexLock lock(asked.mutex);
        asked.answer = std::move(addresses);
    }
    asked.answered.NotifyAll();
}

}  // namespace

Result<std::vector<Address>> LookUp(const Context& context, const std::string& host) {
    // An address needs no thread, and succeeds even if the context has ended.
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
    if (!asked->answered.Wait(context, asked->mutex,
                              [&]() REQUIRES(asked->mutex) { return asked->answer.has_value(); })) {
        return context.Cause();
    }
    // Copied while the lock is still held, as the question is shared.
    return *asked->answer;
}

}  // namespace tarnwel::net
