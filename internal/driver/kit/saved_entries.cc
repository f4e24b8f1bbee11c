/*
 * Encodes a record as JSON without the named members, at whatever depth of lists and objects they
 * stand.
 */
#include "internal/driver/kit/saved_entries.h"

namespace tarnwel::driver {
namespace {

void strip(const std::vector<std::string_view>& names, json::Value& value) {
    if (value.Is() == json::Kind::List) {
        for (auto& item : value.MakeList()) strip(names, item);
    } else if (value.Is() == json::Kind::Object) {
        // Removed before the descent, so no time goes into what is dropped anyway.
        for (const auto name : names) value.Remove(name);
        for (auto& member : value.MakeObject()) strip(names, member.Value);
    }
}

}  // namespace

std::string EncodeWithout(const std::vector<std::string_view>& names, json::Value record) {
    strip(names, record);
    return json::Encode(record);
}

}  // namespace tarnwel::driver
