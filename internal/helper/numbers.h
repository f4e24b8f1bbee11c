#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "internal/helper/kind.h"
#include "internal/helper/source.h"
#include "matter/cluster/level_control.h"
#include "matter/cluster/on_off.h"

namespace tarnwel::helper {

// Whole numbers that the home app's rules set by dimming a light.
class numbers final : public recordKind<Number> {
public:
    explicit numbers(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;

    std::optional<Reading> Value(int number) const REQUIRES(shared.mutex);

private:
    struct light {
        std::shared_ptr<cluster::OnOff> On;
        std::shared_ptr<cluster::LevelControl> Level;
    };

    Number current(int number) const REQUIRES(shared.mutex) override;
    Result<void> apply(int number, const Number& next, change& after)
        REQUIRES(shared.mutex) override;
    void store(int number, const Number& next, change& after) REQUIRES(shared.mutex);
    void turned(int number, bool on);
    void dimmed(int number, uint8_t level);

    std::vector<light> lights;
    std::map<int, MonoTime> changed GUARDED_BY(shared.mutex);  // since the program started
};

// Level 1 is the lowest number, level 254 the highest.
int64_t numberAt(const Number& light);

}  // namespace tarnwel::helper
