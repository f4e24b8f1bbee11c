#pragma once

#include <string>
#include <vector>

#include "homekit/hap/accessory.h"
#include "platform/json/value.h"

namespace tarnwel::hap {

json::Value toJson(const Value& value);
Value fromJson(const json::Value& value);  // lists and objects become nothing

// The parts of a characteristic's description, which stand in this order around its value.
void addPermissions(json::Value& to, const Characteristic& characteristic);
void addFormat(json::Value& to, const Characteristic& characteristic);
void addUnit(json::Value& to, const Characteristic& characteristic);  // and the bounds

// The accessories as controllers read them: {"accessories":[…]}.
std::string database(const std::vector<AccessoryPtr>& accessories, bool withValues);

// Changes exactly when the structure changes, never with values.
std::string configHash(const std::vector<AccessoryPtr>& accessories);

}  // namespace tarnwel::hap
