#pragma once

#include "internal/driver/table.h"

namespace tarnwel::bridgerun {

// "tarnwel-server bridge pin": prints the setup code and draws the QR code of the main bridge, or of
// a camera. A bridge that has none yet gets them here.
Result<void> RunCommand(const driver::Table& drivers, const driver::Call& call);

}  // namespace tarnwel::bridgerun
