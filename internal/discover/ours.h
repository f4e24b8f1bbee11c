#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "platform/net/address.h"

namespace tarnwel::discover {

// A device that an account holds.
struct Known {
    std::string Brand;
    std::string Name;
    std::string Model;
    std::string Kind;
    std::string Driver;
};

// What this program has already. Hardware addresses are in the form of net::MAC.
struct Ours {
    std::vector<std::string> HAPIDs;       // of its bridges and cameras
    std::vector<uint64_t> Fabrics;         // compressed ids
    std::vector<std::string> MatterNodes;  // its own instance name on each
    // While it waits to be paired, these two tell it from other Matter devices.
    std::string Discriminator;
    std::vector<net::Address> Addresses;

    // Drivers fill in these.
    std::set<std::string> Bridged;                 // hardware addresses
    std::set<std::string> Linked;                  // drivers that have an account
    std::map<std::string, discover::Known> Known;  // by hardware address
    std::set<std::string> Covered;                 // drivers whose accounts bring all their devices

    // A device that is in the home. Without a hardware address it can't be told from others.
    void Add(const std::string& mac, discover::Known device) {
        if (mac.empty()) return;
        Bridged.insert(mac);
        Known[mac] = std::move(device);
    }
};

}  // namespace tarnwel::discover
