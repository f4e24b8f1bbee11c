#pragma once

#include "platform/json/value.h"

namespace tarnwel::lgwebos {

// Part of every registration: it describes this program and the permissions it asks for.
json::Value Manifest();

}  // namespace tarnwel::lgwebos
