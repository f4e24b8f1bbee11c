#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "base/mutex.h"
#include "platform/net/neighbors.h"

namespace tarnwel::ui {

// Slows down guessing: a client gets 5 wrong attempts in any 15 minutes. An attempt that is still
// running counts as wrong. A client is a device in the home, however many addresses it has. From
// elsewhere it is an address, or a public IPv6 network of 64 bits.
//
// Where attempts are costly, at most `maxRunning` run at once for all clients together, and one
// client gets at most half of them. The rest stay free for the owner.
//
// Any thread may call it.
class Limiter {
public:
    // Returns the device that has this address, or the address itself if the device isn't known.
    using DeviceOf = std::function<std::string(const std::string& address)>;

    explicit Limiter(Clock& clock, size_t maxRunning = SIZE_MAX, DeviceOf deviceOf = net::DeviceOf)
        : clock(clock), maxRunning(maxRunning), deviceOf(std::move(deviceOf)) {}

    struct Verdict {
        Duration Wait{};  // more than zero: the attempt was not made
        bool Passed = false;
        bool Busy = false;  // only other clients' attempts are in the way

        bool Blocked() const { return Wait > Duration::zero(); }
        int64_t Minutes() const { return Wait / std::chrono::minutes(1) + 1; }  // to tell people
        int64_t Seconds() const { return Wait / std::chrono::seconds(1) + 1; }  // for Retry-After
    };

    // Makes the attempt, with no lock held, unless the client must wait.
    Verdict Check(std::string_view address, const std::function<bool()>& attempt);
    // Only says whether the client must wait.
    Verdict Wait(std::string_view address);
    // Forgets all wrong attempts. Those that are still running go on counting.
    void Forgive();

private:
    struct client {
        std::vector<MonoTime> Misses;  // oldest first
        size_t Pending = 0;
    };

    std::string clientAt(std::string_view address) const;
    Duration wait(const std::string& key) REQUIRES(mutex);
    void finish(const std::string& key, bool passed);

    Clock& clock;
    const size_t maxRunning;
    const DeviceOf deviceOf;
    Mutex mutex;
    size_t running GUARDED_BY(mutex) = 0;
    std::map<std::string, client> clients GUARDED_BY(mutex);
};

}  // namespace tarnwel::ui
