#pragma once

#include <string>
#include <string_view>

#include "homekit/hap/accessory.h"
#include "platform/json/value.h"

// What characteristics and messages look like to a controller.
namespace tarnwel::hap {

inline constexpr std::string_view hapJson = "application/hap+json";
inline constexpr size_t maxTextCharacters = 64;  // where a characteristic tells no other limit

// Of what controllers send. A home's hub subscribes to 2500 characteristics in one request, which
// has 10,000 values; a body of empty items alone could have 350,000.
inline constexpr json::Rules bodyRules{.MaxValues = 20'000};

// The status line and headers: Content-Length, and Content-Type unless the body is empty.
std::string head(std::string_view protocol, int status, std::string_view type, size_t length);

Value fromJson(const json::Value& value);  // lists and objects become nothing

// The members of a characteristic's description, in the order in which they stand. A number that
// JSON doesn't have (an infinity) is left out.
void addPermissions(json::Value& to, const Characteristic& characteristic);
void addFormat(json::Value& to, const Characteristic& characteristic);
void addValue(json::Value& to, const Value& value);
void addUnit(json::Value& to, const Characteristic& characteristic);  // and the bounds

// For JSON that is written by hand: where fitsJson holds, append valueName and then the value.
inline constexpr std::string_view valueName = ",\"value\":";
bool fitsJson(const Value& value);
void appendValue(std::string& to, const Value& value);

}  // namespace tarnwel::hap
