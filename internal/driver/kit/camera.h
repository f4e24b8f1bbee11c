#pragma once

#include <memory>
#include <string>

#include "internal/driver/driver.h"

namespace tarnwel::driver {

// The bridge of a camera that is paired by itself, with the main bridge's setup code. `clock` must
// outlive it.
Result<std::unique_ptr<bridge::Bridge>> OpenCamera(const Home& home, const SavedCamera& camera,
                                                   const Settings& settings, Clock& clock);

}  // namespace tarnwel::driver
