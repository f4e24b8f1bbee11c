#pragma once

#include <string>

namespace tarnwel::cards {

// A row of the page's list of saved accounts. It never holds a secret.
struct Account {
    std::string Kind;    // "MQTT broker"
    std::string Name;    // of the account or the device
    std::string Detail;  // "10.0.0.2:1883, 4 things"

    bool operator==(const Account&) const = default;
};

}  // namespace tarnwel::cards
