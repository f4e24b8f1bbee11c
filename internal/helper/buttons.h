#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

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

// Buttons that are pressed through a web address with a secret token.
class hooks final : public kind {
public:
    explicit hooks(core& shared);
    Result<void> Add(const AddEndpoint& add, const Moment& start) override;
    void Show(Snapshot& to, const Moment& now) REQUIRES(shared.mutex) override;

    // Presses the button with this token and returns its number. The time it takes reveals nothing
    // about the tokens.
    std::optional<int> Call(std::string_view token);

private:
    std::string newToken() const;
    Result<void> renew(int hook, const std::string& wish);

    std::vector<std::shared_ptr<cluster::Switch>> buttons;
};

}  // namespace tarnwel::helper
