#pragma once

#include <memory>
#include <optional>

#include "internal/helper/kind.h"
#include "matter/cluster/switch.h"

namespace tarnwel::helper {

// A button that is pressed once, some time after the program has started: the power is back.
class started final : public kind {
public:
    explicit started(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Tick(const Moment& now, change& after) REQUIRES(shared.mutex) override;
    bool NeedsTicks() const REQUIRES(shared.mutex) override;

private:
    const std::shared_ptr<cluster::Switch> button = std::make_shared<cluster::Switch>();
    std::optional<MonoTime> due GUARDED_BY(shared.mutex);
};

}  // namespace tarnwel::helper
