#pragma once

#include <functional>
#include <map>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"

namespace tarnwel::ui {

// Slows down guessing: a client has 5 wrong attempts in any 15 minutes. Attempts that are still
// running count as wrong. A client is an address, or a public IPv6 network of 64 bits.
//
// Any device can have many addresses, so where an attempt is costly, `maxRunning` of them run at
// once over all clients, and of one device half as many: the others are there for the owner.
//
// Any thread may call it.
class Limiter {
public:
    // Tells which device has an address, as far as that is known; else it gives the address.
    using DeviceOf = std::function<std::string(const std::string& address)>;

    explicit Limiter(Clock& clock, size_t maxRunning = SIZE_MAX, DeviceOf deviceOf = {})
        : clock(clock), maxRunning(maxRunning), deviceOf(std::move(deviceOf)) {}

    struct Verdict {
        Duration Wait{};  // more than zero: the attempt was not made
        bool Passed = false;
        bool Busy = false;  // it must wait only for other clients' attempts

        bool Blocked() const { return Wait > Duration::zero(); }
        int64_t Minutes() const { return Wait / std::chrono::minutes(1) + 1; }  // to tell people
        int64_t Seconds() const { return Wait / std::chrono::seconds(1) + 1; }  // for Retry-After
    };

    // Makes the attempt, with no lock held, unless the client must wait.
    Verdict Check(std::string_view address, const std::function<bool()>& attempt);
    // Only whether it must wait.
    Verdict Wait(std::string_view address);

private:
    struct client {
        std::vector<MonoTime> Misses;  // oldest first
        size_t Pending = 0;
    };

    Duration wait(const std::string& key) REQUIRES(mutex);
    bool isBusy(const std::string& device) const REQUIRES(mutex);
    void finish(const std::string& key, const std::string& device, bool passed);

    Clock& clock;
    const size_t maxRunning;
    const DeviceOf deviceOf;
    Mutex mutex;
    std::multiset<std::string> running GUARDED_BY(mutex);  // by device
    std::map<std::string, client> clients GUARDED_BY(mutex);
};

}  // namespace tarnwel::ui
