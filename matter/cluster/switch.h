#pragma once

#include "matter/cluster/reporting.h"

namespace tarnwel::cluster {

// A momentary button. Rules in the home app start with its press.
class Switch final : public Reporting {
public:
    // Reports a press and then a release.
    void Press();

    const dm::Info& Info() const override;
    Result<void> Read(const dm::Ctx&, uint32_t attribute, tlv::Writer& to, tlv::Tag tag) override;

private:
    void move(uint8_t to, uint32_t event);

    uint8_t position GUARDED_BY(mutex) = 0;
};

}  // namespace tarnwel::cluster
