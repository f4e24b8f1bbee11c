#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "homekit/hap/accessory.h"

namespace tarnwel::hap {

// The accessories that a server offers. It never changes: for other accessories, make another one.
class database {
public:
    database();  // without accessories
    // Fails when they break HomeKit's rules for ids.
    static Result<std::shared_ptr<const database>> of(const std::vector<AccessoryPtr>& accessories);

    CharacteristicPtr find(const key& name) const;                       // may be none
    const CharacteristicPtr& identify() const { return identifyFirst; }  // may be none
    void publish(const std::weak_ptr<Publisher>& by) const;

    std::string hash() const;  // changes exactly when the structure changes, never with values
    // Calls that ask drivers for the values that they don't store by themselves.
    std::vector<std::function<void()>> reads() const;

private:
    friend class document;

    // The JSON text is prepared once, in pieces between the values, because controllers read all of
    // it on every connection.
    struct piece {
        std::string text;
        Characteristic* value = nullptr;  // the characteristic whose value follows, if any
    };

    void add(const Accessory& accessory);
    void describe(Characteristic& characteristic);
    void write(std::string_view text);

    std::map<key, CharacteristicPtr> index;
    CharacteristicPtr identifyFirst;
    std::vector<piece> pieces;
};

// The answer to a controller that reads a database, {"accessories":[…]}, with the values of one
// moment. Only the values are copied.
//
// It can't say that a value is unknown: other people's controllers read null as the highest value,
// such as a triggered alarm. So it has the stored value of each, even a made-up one.
class document {
public:
    explicit document(std::shared_ptr<const database> of);

    std::string_view next();  // one part after the other, then an empty one

private:
    const std::shared_ptr<const database> of;
    std::string values;  // one line for each piece, empty if it has no value

    size_t piecesGiven = 0;
    size_t valuesGiven = 0;  // in octets
    std::string part;        // the latest; at first the message's head
};

}  // namespace tarnwel::hap
