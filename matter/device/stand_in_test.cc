#include "matter/device/core.h"

// Stand-ins for the two clusters of the root endpoint that are still to be written; this file goes
// when they come.
namespace tarnwel::device {

namespace {

class standIn final : public rootCluster {
public:
    standIn(std::shared_ptr<core> home, uint32_t id)
        : rootCluster(std::move(home)), info{.ID = id} {}

    const dm::Info& Info() const override { return info; }
    Result<void> Read(const dm::Ctx&, uint32_t, tlv::Writer&, tlv::Tag) override {
        return im::Status::UnsupportedAttribute;
    }

private:
    const dm::Info info;
};

}  // namespace

std::shared_ptr<dm::Cluster> newAccessControl(std::shared_ptr<core> home) {
    return std::make_shared<standIn>(std::move(home), accessControlID);
}

std::shared_ptr<dm::Cluster> newGroupKeys(std::shared_ptr<core> home) {
    return std::make_shared<standIn>(std::move(home), groupKeysID);
}

}  // namespace tarnwel::device
