#pragma once

#include <cstdint>
#include <string>

#include "homekit/hap/builder.h"

namespace tarnwel::bridge {

// What drivers need of the bridge that carries their devices: ids for hap::Builder, and a few
// numbers of their own that last over restarts. Any thread may call it.
class IDs : public hap::IDSource {
public:
    // After a failure the earlier value stays.
    virtual Result<void> SetSetting(const std::string& name, int64_t value) = 0;
    virtual int64_t Setting(const std::string& name, int64_t otherwise) = 0;
};

}  // namespace tarnwel::bridge
