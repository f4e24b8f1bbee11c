#pragma once

#include <memory>
#include <vector>

#include "internal/helper/kind.h"
#include "internal/helper/last_answer.h"
#include "internal/helper/values.h"
#include "matter/cluster/sensors.h"

namespace tarnwel::helper {

// Contacts that open while one value is above or below another.
class compares final : public recordKind<Compare> {
public:
    compares(core& shared, values& values);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;

private:
    Compare current(int compare) const REQUIRES(shared.mutex) override;
    Result<void> apply(int compare, const Compare& next, change& after)
        REQUIRES(shared.mutex) override;
    void update(const Moment& now, change& after) REQUIRES(shared.mutex);
    std::optional<double> valueOf(const std::string& source, const Moment& now) const
        REQUIRES(shared.mutex);

    values& from;
    std::vector<std::shared_ptr<cluster::BooleanState>> contacts;
    std::vector<lastAnswer> lastAnswers GUARDED_BY(shared.mutex);
};

// Whether A is above or below B. Once true, it stays true until A is back by more than the margin.
bool isMet(const Compare& compare, std::optional<double> a, std::optional<double> b, bool holds);

}  // namespace tarnwel::helper
