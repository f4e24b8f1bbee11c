#pragma once

#include "internal/driver/table.h"

namespace tarnwel {

// "tarnwel-server demo -out DIR": writes the web page with a made-up home as static files.
Result<void> runDemo(const driver::Table& drivers, const driver::Call& call);

}  // namespace tarnwel
