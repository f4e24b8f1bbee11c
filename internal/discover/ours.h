#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/net/address.h"

namespace tarnwel::discover {

// A device from a saved account.
struct Known {
    std::string Brand;
    std::string Name;
    std::string Model;
    std::string Kind;
    std::string Driver;
};

// The devices that this program has already. Hardware addresses are in the form of net::MAC.
struct Ours {
    std::vector<std::string> HAPIDs;       // of its bridges and cameras
    std::vector<uint64_t> Fabrics;         // compressed ids
    std::vector<std::string> MatterNodes;  // its own instance name on each fabric
    // These two tell it from other Matter devices while it waits to be paired.
    std::string Discriminator;
    std::vector<net::Address> Addresses;

    // The drivers fill in these.
    std::set<std::string> Bridged;                 // hardware addresses
    std::set<std::string> Linked;                  // drivers that have an account
    std::map<std::string, discover::Known> Known;  // by hardware address
    std::set<std::string> Covered;  // drivers whose accounts include all their devices

    // Adds a device that is in the home. Without a hardware address it can't be told from others.
    void Add(const std::string& mac, discover::Known device) {
        if (mac.empty()) return;
        Bridged.insert(mac);
        Known[mac] = std::move(device);
    }
};

}  // namespace tarnwel::discover
