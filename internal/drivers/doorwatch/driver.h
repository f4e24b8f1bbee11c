#pragma once

#include "internal/driver/driver.h"

// Reminders that a door was left open, for the doors that "doorwatch.json" names.
namespace tarnwel::doorwatch {

driver::Driver Driver();

}  // namespace tarnwel::doorwatch
