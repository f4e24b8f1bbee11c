#pragma once

#include <string>
#include <vector>

#include "internal/helper/kind.h"

namespace tarnwel::helper {

// The situation in the house: home, away, at night. Each state of a mode is a plug, and at most one
// of them is on.
class modes final : public kind {
public:
    explicit modes(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;

private:
    void switched(int mode, int state, bool on);
    Result<void> choose(int mode, int state);
    void enter(int mode, int state, change& after) REQUIRES(shared.mutex);  // 0: none
    int current(int mode) const REQUIRES(shared.mutex);
    void show(int mode, int state, change& after);
    Result<void> rename(int mode, const std::string& lines);

    std::vector<std::vector<ownSwitch>> plugs;  // by mode and state
};

}  // namespace tarnwel::helper
