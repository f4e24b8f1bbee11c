#pragma once

#include <string>
#include <string_view>

#include "homekit/hap/accessory.h"
#include "platform/json/value.h"

// What characteristics and messages look like to a controller.
namespace tarnwel::hap {

inline constexpr std::string_view hapJson = "application/hap+json";

// What stands before a body: no header but its length, and its type unless it is empty.
std::string head(std::string_view protocol, int status, std::string_view type, size_t length);

Value fromJson(const json::Value& value);  // lists and objects become nothing

// The members of a characteristic's description, in the order in which they stand. A number that
// JSON doesn't have (an infinity) is left out.
void addPermissions(json::Value& to, const Characteristic& characteristic);
void addFormat(json::Value& to, const Characteristic& characteristic);
void addValue(json::Value& to, const Value& value);
void addUnit(json::Value& to, const Characteristic& characteristic);  // and the bounds

// The same for those who write the text themselves: the name, unless the value is left out.
inline constexpr std::string_view valueName = ",\"value\":";
bool fitsJson(const Value& value);
void appendValue(std::string& to, const Value& value);

}  // namespace tarnwel::hap
