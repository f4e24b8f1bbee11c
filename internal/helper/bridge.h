#pragma once

#include <string>
#include <vector>

#include "internal/helper/kind.h"

namespace tarnwel::helper {

// The parent endpoint of all accessories. It gives the home app information about the whole helper,
// and takes its requests. `shared` and `kinds` must outlive it.
class bridge final : public dm::Cluster {
public:
    bridge(const core& shared, const std::vector<kind*>& kinds) : shared(shared), kinds(kinds) {}

    static Result<void> Add(const AddEndpoint& add, std::shared_ptr<bridge> own);

    // The bridge's entry and one for each kind, as JSON.
    std::vector<std::string> Manifest() const;

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx& ctx, uint32_t attribute, tlv::Writer& to,
                      tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx& ctx, uint32_t attribute,
                       const dm::WriteValue& value) override;

private:
    ManifestBridge describe() const;
    Result<void> takePairCode(const dm::WriteValue& value) const;
    Result<void> takeGrowRequest(const dm::WriteValue& value) const;
    Result<void> grow(const std::string& kind, int64_t count) const;

    const core& shared;
    const std::vector<kind*>& kinds;
};

}  // namespace tarnwel::helper
