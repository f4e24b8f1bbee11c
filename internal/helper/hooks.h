#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "internal/helper/kind.h"
#include "matter/cluster/switch.h"

namespace tarnwel::helper {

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
