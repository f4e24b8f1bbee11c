#pragma once

#include <string>
#include <vector>

#include "homekit/hap/accessory.h"
#include "platform/json/value.h"

namespace tarnwel::hap {

json::Value toJson(const Value& value);
Value fromJson(const json::Value& value);  // lists and objects become nothing
void appendJson(std::string& to, const Value& value);

// The parts of a characteristic's description, which stand in this order around its value.
void addPermissions(json::Value& to, const Characteristic& characteristic);
void addFormat(json::Value& to, const Characteristic& characteristic);
void addUnit(json::Value& to, const Characteristic& characteristic);  // and the bounds

// The accessories as controllers read them: {"accessories":[…]}. Everything but the values is
// written once, since every controller reads it all whenever it comes home.
class database {
public:
    explicit database(const std::vector<AccessoryPtr>& accessories);

    std::string Text() const;  // with the values of now; asks the drivers
    std::string Hash() const;  // changes exactly when the structure changes, never with values

private:
    struct piece {
        std::string text;
        CharacteristicPtr value;  // what follows; none at the end
    };
    void add(const CharacteristicPtr& characteristic);

    std::vector<piece> pieces;
};

}  // namespace tarnwel::hap
