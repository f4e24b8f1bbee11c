#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "base/lent.h"
#include "base/mutex.h"
#include "internal/helper/config.h"
#include "matter/cluster/on_off.h"
#include "platform/crypto/random.h"

namespace tarnwel::helper {

// Shared by all kinds of accessories.
struct core {
    core(Config config, State saved, Clock& clock, crypto::Random& random)
        : config(std::move(config)), clock(clock), random(random), state(std::move(saved)) {}

    void Log(const std::string& line) const {
        if (config.Logf) config.Logf(line);
    }

    // Makes a cluster's OnChange. A cluster that counts down or fades calls it from the clock's
    // thread, even while the helper is being destroyed: then it does nothing.
    template <class Function>
    auto Callback(Function function) const {
        return [helper = self.Get(), function = std::move(function)](auto value) {
            if (const auto alive = helper.lock()) function(value);
        };
    }

    // When a switch goes off that a controller turned on for a while.
    std::optional<WallTime> OffAt(const cluster::OnOff& own) const {
        const auto left = own.SecondsLeft();
        if (!left) return {};
        return clock.Now().Wall + std::chrono::seconds(*left);
    }

    Lent<core> self{*this};  // first to go, so that callbacks end
    const Config config;
    Clock& clock;
    crypto::Random& random;

    // Guards the state and the kinds' own data. Hold it only for reading and changing them: see
    // change.
    Mutex mutex;
    State state GUARDED_BY(mutex);
    Condition changed;  // signalled after every change
};

// A copy of an accessory's record, or a new record.
template <class Record>
Record recordOf(const std::map<int, Record>& records, int accessory) {
    const auto found = records.find(accessory);
    return found == records.end() ? Record() : found->second;
}

// The accessory's item in a list that starts with number 1.
template <class List>
auto& of(List& list, int accessory) {
    return list[static_cast<size_t>(accessory) - 1];
}

// A change of the helper's state. It holds the mutex while it exists. Its destructor releases the
// mutex, and then does everything else in the order of the calls:
//
//     change edit(shared);
//     shared.state.Timers[n].Deadline = at;
//     edit.Save();
//     edit.Log(Format("timer {}: waiting {} s", n, seconds));
//     edit.Then([button] { button->Press(); });
//
// Use clusters only in Then and Show: they call back, and the callbacks take the mutex.
class SCOPED_CAPABILITY change {
public:
    explicit change(core& shared) ACQUIRE(shared.mutex);
    ~change() RELEASE();
    change(const change&) = delete;
    change& operator=(const change&) = delete;

    void Save() { save = true; }  // saves once, however often it is called
    // Everything else waits until the change is on the disk. Not for timers and controllers'
    // requests: they must not wait.
    void SaveFirst() { first = true; }
    void Then(std::function<void()> work);
    void Log(std::string line);

    // After the change, makes a switch, a contact or a sensor show the state. `wanted` reads the
    // state with the mutex held, and `set` shows it. Another thread may change the state in
    // between, so this checks again after each `set`, and the last thread leaves the right value.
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
    bool first = false;
    std::vector<std::function<void()>> after;
};

// A switch that both controllers and the helper change. Only changes by controllers are reported.
class ownSwitch {
public:
    ownSwitch(const core& shared, bool on, std::function<void(bool on)> moved);

    // After the change, sets it to the result of `wanted`; see change::Show.
    void Show(change& after, std::function<bool()> wanted) const;

    const std::shared_ptr<cluster::OnOff> Cluster;
};

}  // namespace tarnwel::helper
