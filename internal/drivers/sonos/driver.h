#pragma once

#include "internal/driver/driver.h"

// Sonos speakers: for each room a switch that plays and pauses, and a light for its volume.
namespace tarnwel::sonos {

driver::Driver Driver();

}  // namespace tarnwel::sonos
