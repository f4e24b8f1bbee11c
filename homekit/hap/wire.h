#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "homekit/hap/accessory.h"
#include "platform/json/value.h"

// The JSON form of characteristics, and the head of messages.
namespace tarnwel::hap {

inline constexpr std::string_view hapJson = "application/hap+json";
inline constexpr size_t maxTextCharacters = 64;  // unless a characteristic has its own limit

// Limits for the bodies that controllers send. A home's hub subscribes to 2500 characteristics in
// one request, which has 10,000 values. A body with only empty items could have 350,000.
inline constexpr json::Rules bodyRules{.MaxValues = 20'000};

// The status line and headers: Content-Length, and Content-Type unless the body is empty.
std::string head(std::string_view protocol, int status, std::string_view type, size_t length);

json::Value itemOf(const key& name);                 // {"aid":2,"iid":10}
std::string bodyOf(std::vector<json::Value> items);  // {"characteristics":[…]}
// An event with one value, or with none if JSON can't express it.
std::string eventMessage(const key& name, const Value& value);

Value fromJson(const json::Value& value);  // lists and objects become nothing

// The members of a characteristic's description, in the order of the output. A number that JSON
// can't express (an infinity) is left out.
void addPermissions(json::Value& to, const Characteristic& characteristic);
void addFormat(json::Value& to, const Characteristic& characteristic);
void addValue(json::Value& to, const Value& value);
void addUnit(json::Value& to, const Characteristic& characteristic);  // and the bounds

// Appends the value's JSON to a text, or nothing if JSON can't express it.
void appendValue(std::string& to, const Value& value);

}  // namespace tarnwel::hap
