#pragma once

#include <cstdint>
#include <string>

#include "homekit/hap/builder.h"

namespace tarnwel::bridge {

// What drivers need from the bridge that carries their devices: ids for hap::Builder, and a few
// numbers that last over restarts. Any thread may call it.
class IDs : public hap::IDSource {
public:
    // A failure leaves the earlier value.
    virtual Result<void> SetSetting(const std::string& name, int64_t value) = 0;
    virtual int64_t Setting(const std::string& name, int64_t otherwise) = 0;
};

}  // namespace tarnwel::bridge
