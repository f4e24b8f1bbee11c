#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "platform/mdns/message.h"

namespace tarnwel::mdns {

// A service that a host offers, as DNS-SD describes it.
struct Service {
    std::string Instance;
    Name Type;  // "_hap", "_tcp", "local"
    uint16_t Port = 0;
    std::vector<std::string> TXT;
    std::vector<std::string> Subtypes;  // labels, such as "_L3840"

    Name InstanceName() const;
    std::vector<Name> SubtypeNames() const;
    Result<void> validate() const;  // whether it can be advertised
};

bool fits(const Name& name);  // into a message

}  // namespace tarnwel::mdns
