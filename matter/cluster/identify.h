#pragma once

#include <functional>

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// Lets an endpoint identify itself for some seconds. Meanwhile Groups lets it join a group.
class Identify final : public Reporting {
public:
    // `clock` must outlive the cluster.
    explicit Identify(Clock& clock, uint8_t type = 0)
        : Type(type), timer(clock, [this] { step(); }) {}

    const uint8_t Type;
    // Called with no lock held; OnIdentify may run on the clock's thread. Set them before the
    // cluster is in use.
    std::function<void(bool identifying)> OnIdentify;
    std::function<void(uint8_t effect, uint8_t variant)> OnEffect;

    uint16_t Identifying() const;  // seconds left

    const dm::Info& Info() const override;
    Result<dm::Response> Invoke(const dm::Ctx&, uint32_t command, const tlv::Node& fields) override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;
    Result<void> Write(const dm::Ctx&, uint32_t attribute, const dm::WriteValue& value) override;

private:
    void set(uint16_t seconds);
    void step();
    void tell(uint16_t before, uint16_t after);

    uint16_t left GUARDED_BY(mutex) = 0;
    StepTimer timer GUARDED_BY(mutex);
};

}  // namespace tarnwel::cluster
