#pragma once

#include <string>
#include <vector>

#include "homekit/hap/accessory.h"
#include "platform/json/value.h"

namespace tarnwel::hap {

json::Value toJson(const Value& value);
Value fromJson(const json::Value& value);  // lists and objects become nothing

// Adds what a characteristic is: its permissions, or its format, unit and bounds.
void addPermissions(json::Value& to, const Characteristic& characteristic);
void addMeta(json::Value& to, const Characteristic& characteristic);

// The accessories as controllers read them: {"accessories":[…]}.
std::string database(const std::vector<AccessoryPtr>& accessories, bool withValues);

// Changes exactly when the structure changes, never with values.
std::string configHash(const std::vector<AccessoryPtr>& accessories);

}  // namespace tarnwel::hap
