#pragma once

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "homekit/hap/accessory.h"

namespace tarnwel::hap {

// Names one characteristic on a server.
struct key {
    uint64_t aid = 0;
    uint64_t iid = 0;
    auto operator<=>(const key&) const = default;
};

// The accessories that a server offers. It never changes: other accessories make another one.
class database {
public:
    struct entry {
        CharacteristicPtr characteristic;  // none when the key names nothing
        AccessoryPtr accessory;            // none in the information service: that always answers

        bool reachable() const { return !accessory || accessory->Reachable(); }
    };

    database();  // of no accessories
    // Fails when they break HomeKit's rules for ids.
    static Result<std::shared_ptr<const database>> of(const std::vector<AccessoryPtr>& accessories);

    const entry& find(const key& name) const;
    const CharacteristicPtr& identify() const { return identifyFirst; }  // may be none
    void publish(const std::weak_ptr<Publisher>& by) const;

    std::string text() const;  // {"accessories":[…]} with the values of now; asks the drivers
    std::string hash() const;  // changes exactly when the structure changes, never with values

private:
    // Everything but the values is written once, since every controller reads it all whenever it
    // comes home.
    struct piece {
        std::string text;
        Characteristic* value = nullptr;  // what follows the text, if anything
    };

    void add(const AccessoryPtr& accessory);
    void describe(Characteristic& characteristic);
    void write(std::string_view text);

    std::map<key, entry> index;
    CharacteristicPtr identifyFirst;
    std::vector<piece> pieces;
};

}  // namespace tarnwel::hap
