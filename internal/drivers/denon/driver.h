#pragma once

#include "internal/driver/driver.h"

// Denon and Marantz AV receivers, which Home shows as televisions.
namespace tarnwel::denon {

driver::Driver Driver();

}  // namespace tarnwel::denon
