/*
 * Counts failed attempts per client and refuses new ones while there are too many. Check turns the
 * address into a client key, reserves a place under the mutex, runs the attempt without it, and
 * lets finish give the place back and record a miss. As the place is reserved before the attempt
 * starts, parallel attempts can't slip past the limit.
 */
#include "internal/ui/limiter.h"

#include <algorithm>

#include "platform/net/address.h"

namespace tarnwel::ui {
namespace {

constexpr size_t maxMisses = 5;
constexpr Duration window = std::chrono::minutes(15);
constexpr Duration waitForPending = std::chrono::seconds(1);
constexpr size_t pruneAbove = 1024;  // clients
constexpr size_t networkOctets = 8;

// A client with a public IPv6 address can use any other address of its network.
std::string networkOf(const std::string& text) {
    const auto address = net::Address::Parse(text);
    if (!address) return text;
    const bool isPublic6 = address->Is6() && !address->IsPrivate() && !address->IsLoopback() &&
                           !address->IsLinkLocal() && !address->IsMulticast() &&
                           !address->IsUnspecified();
    if (!isPublic6) return address->Text();
    // Zeroes the last 8 of the 16 octets: 2001:db8:1:2:ffff::7 becomes 2001:db8:1:2::/64.
    auto network = Copy(address->Octets());
    std::fill(network.begin() + networkOctets, network.end(), 0);
    return net::Address::FromOctets(network).Text() + "/64";
}

void dropOld(std::vector<MonoTime>& misses, MonoTime now) {
    std::erase_if(misses, [&](MonoTime miss) { return now - miss >= window; });
}

}  // namespace

std::string Limiter::clientAt(std::string_view address) const {
    // A device name that isn't an address passes through networkOf unchanged. Callers do this
    // before they lock, so deviceOf can run in several threads at once.
    return networkOf(deviceOf(std::string(address)));
}

Limiter::Verdict Limiter::Check(std::string_view address, const std::function<bool()>& attempt) {
    const auto key = clientAt(address);
    {
        const MutexLock lock(mutex);
        if (const Verdict verdict{.Wait = wait(key)}; verdict.Blocked()) return verdict;
        auto& pending = clients[key].Pending;
        // Half is rounded up, so a maxRunning of 1 still lets a client in; with 5 it gets 3.
        if (running >= maxRunning || pending >= maxRunning - maxRunning / 2) {
            return {.Wait = waitForPending, .Busy = true};
        }
        running++;
        pending++;
    }
    bool passed = false;
    try {
        passed = attempt();
    } catch (...) {
        finish(key, false);  // else the attempt would count as running for ever
        throw;
    }
    finish(key, passed);
    return {.Passed = passed};
}

Limiter::Verdict Limiter::Wait(std::string_view address) {
    const auto key = clientAt(address);
    const MutexLock lock(mutex);
    return {.Wait = wait(key)};
}

void Limiter::Forgive() {
    const MutexLock lock(mutex);
    // The entries must stay, as finish still has to lower Pending for attempts that are running.
    for (auto& [key, client] : clients) client.Misses.clear();
}

Duration Limiter::wait(const std::string& key) {
    const auto found = clients.find(key);
    if (found == clients.end()) return {};
    auto& [misses, pending] = found->second;
    const auto now = clock.Now().Mono;
    dropOld(misses, now);
    if (misses.size() + pending < maxMisses) return {};
    const size_t excess = misses.size() + pending - maxMisses;
    // With 4 misses and 1 running attempt, excess is 0, so the oldest miss must expire first. With
    // 5 running and no miss, no expiry time is known. The result is above zero, as dropOld has
    // removed what is expired.
    return excess < misses.size() ? misses[excess] + window - now : waitForPending;
}

void Limiter::finish(const std::string& key, bool passed) {
    const MutexLock lock(mutex);
    // Read under the mutex, so that Misses stays sorted.
    const auto now = clock.Now().Mono;
    running--;
    auto& own = clients[key];
    own.Pending--;
    if (!passed) own.Misses.push_back(now);
    if (clients.size() <= pruneAbove) return;
    for (auto other = clients.begin(); other != clients.end();) {
        dropOld(other->second.Misses, now);
        // Erasing a client that has misses would give it new attempts, so the map may stay larger
        // than pruneAbove.
        const bool idle = other->second.Misses.empty() && other->second.Pending == 0;
        other = idle ? clients.erase(other) : std::next(other);
    }
}

}  // namespace tarnwel::ui
