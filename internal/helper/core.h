#pragma once

#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "base/lent.h"
#include "base/mutex.h"
#include "internal/helper/config.h"
#include "platform/crypto/random.h"

namespace tarnwel::helper {

// What all kinds of accessories share.
struct core {
    core(Config config, State saved, Clock& clock, crypto::Random& random)
        : config(std::move(config)), clock(clock), random(random), state(std::move(saved)) {}

    void Log(const std::string& line) const {
        if (config.Logf) config.Logf(line);
    }

    // Makes a cluster's OnChange. A cluster that counts down or fades calls it from the clock's
    // thread, also while the helper goes away: then nothing happens any more.
    template <class Function>
    auto Callback(Function function) const {
        return [helper = self.Get(), function = std::move(function)](auto value) {
            if (const auto alive = helper.lock()) function(value);
        };
    }

    Lent<core> self{*this};  // taken back before the kinds go
    const Config config;
    Clock& clock;
    crypto::Random& random;

    // Guards the state and whatever the kinds remember besides it. Nothing else happens with it
    // held: see change.
    Mutex mutex;
    State state GUARDED_BY(mutex);
    Condition changed;  // by any change
};

// A copy of an accessory's record; a new one while it has none.
template <class Record>
Record recordOf(const std::map<int, Record>& records, int accessory) {
    const auto found = records.find(accessory);
    return found == records.end() ? Record() : found->second;
}

// What belongs to an accessory in a list that begins with number 1.
template <class T>
T& of(std::vector<T>& list, int accessory) {
    return list[static_cast<size_t>(accessory) - 1];
}
template <class T>
const T& of(const std::vector<T>& list, int accessory) {
    return list[static_cast<size_t>(accessory) - 1];
}

// A change of the helper's state. Holds the mutex as long as it lives; then it lets go of the
// mutex, saves, and only then does what follows from the change, in the order in which it was told:
//
//     change now(shared);
//     shared.state.Timers[n].Deadline = at;
//     now.Save();
//     now.Log(Format("timer {}: waiting {} s", n, seconds));
//     now.Then([button] { button->Press(); });
//
// Clusters are only ever touched in Then and Show: they call back, and the callbacks take the
// mutex.
class SCOPED_CAPABILITY change {
public:
    explicit change(core& shared) ACQUIRE(shared.mutex);
    ~change() RELEASE();
    change(const change&) = delete;
    change& operator=(const change&) = delete;

    void Save() { save = true; }  // once, however often it is asked for
    void Then(std::function<void()> work);
    void Log(std::string line);

    // Then makes a switch, a contact or a sensor show what the state says: `wanted` tells that,
    // with the mutex held, and `set` takes it. Another thread's change may come between the two, so
    // this looks again after each `set`, and whoever comes last leaves the right value there.
    template <class Wanted, class Set>
    void Show(Wanted wanted, Set set) {
        const auto look = [&shared = shared, wanted]() NO_THREAD_SAFETY_ANALYSIS {
            const MutexLock lock(shared.mutex);
            return wanted();
        };
        Then([look, set] {
            for (auto next = look();;) {
                set(next);
                const auto shown = std::exchange(next, look());
                if (next == shown) return;
            }
        });
    }

private:
    core& shared;
    bool save = false;
    std::vector<std::function<void()>> after;
};

}  // namespace tarnwel::helper
