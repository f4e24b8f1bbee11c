#pragma once

#include <deque>
#include <memory>
#include <vector>

#include "internal/helper/kind.h"
#include "matter/cluster/on_off.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::helper {

// Counts how often a plug was switched on within a time window, and opens a contact when the count
// is high enough. A second plug resets the counter. Both plugs turn themselves off again.
class counters final : public recordKind<Counter> {
public:
    explicit counters(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
    bool NeedsTicks() const REQUIRES(shared.mutex) override;

private:
    struct endpoints {
        std::shared_ptr<cluster::OnOff> Count;
        std::shared_ptr<cluster::BooleanState> Reached;  // open when the count is reached
        std::shared_ptr<cluster::OnOff> Reset;
    };
    struct tally {
        std::deque<MonoTime> Presses;
        bool Reached = false;
        bool Held = false;  // a plug must be turned off again
    };

    Counter current(int counter) const REQUIRES(shared.mutex) override;
    Result<void> apply(int counter, const Counter& next, change& after)
        REQUIRES(shared.mutex) override;
    void press(int counter);
    void reset(int counter);
    // The number of presses within the time window.
    size_t count(int counter, MonoTime now) REQUIRES(shared.mutex);
    void report(int counter, MonoTime now, change& after) REQUIRES(shared.mutex);

    std::vector<endpoints> all;
    std::vector<tally> tallies GUARDED_BY(shared.mutex);
};

}  // namespace tarnwel::helper
