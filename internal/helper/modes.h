#pragma once

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "internal/helper/kind.h"
#include "matter/cluster/on_off.h"

namespace tarnwel::helper {

// What goes on in the house: home, away, at night. Each state of a mode is a plug, and at most one
// of them is on.
class modes final : public kind {
public:
    explicit modes(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;

private:
    static constexpr int states = 8;
    using plugs = std::array<std::shared_ptr<cluster::OnOff>, states>;

    Mode read(int mode) const;
    void switched(int mode, int state, bool on);
    void show(int mode);                           // switches the plugs as the state says
    Result<void> choose(int mode, int64_t state);  // 0: none
    Result<void> rename(int mode, const std::string& lines);

    std::vector<plugs> plugsOf;
};

}  // namespace tarnwel::helper
