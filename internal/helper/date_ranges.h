#pragma once

#include <memory>
#include <vector>

#include "internal/helper/kind.h"
#include "internal/helper/last_answer.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::helper {

// If Until is before From, the range includes the new year. With an invalid end the range is empty.
bool contains(const Dates& range, int64_t day);

// A range of days in each year; its contact is closed on these days. Until the program knows the
// date, a range keeps its state, even after a restart. A clock that starts late counts after a day.
class dateRanges final : public kind {
public:
    explicit dateRanges(core& shared);

    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
    bool NeedsTicks() const REQUIRES(shared.mutex) override;
    void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex) override;

    Result<void> Set(int range, const Dates& days);

private:
    Result<void> setEnd(int range, int64_t Dates::*end, int64_t day);
    void renew(int range, change& after) REQUIRES(shared.mutex);
    void judge(int range, const Moment& now, change& after) REQUIRES(shared.mutex);

    std::vector<std::shared_ptr<cluster::BooleanState>> contacts;
    std::vector<lastAnswer> lastAnswers GUARDED_BY(shared.mutex);
};

}  // namespace tarnwel::helper
