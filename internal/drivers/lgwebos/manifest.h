#pragma once

#include "platform/json/value.h"

namespace tarnwel::lgwebos {

// What every registration says of the program that asks, and of the rights that it wants.
json::Value Manifest();

}  // namespace tarnwel::lgwebos
