#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>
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

    std::map<std::string, Known> Devices;  // by hardware address
    std::set<std::string> Accounts;        // drivers that have one
    std::set<std::string> Whole;           // drivers whose accounts include all their devices

    // A driver calls one of these for what is in its accounts, so that it isn't offered again.
    // Without a hardware address a device can't be told from others.
    void Have(const std::string& mac, Known device) {
        if (!mac.empty()) Devices[mac] = std::move(device);
    }
    void HaveAllOf(std::string_view driver) { Whole.emplace(driver); }
};

}  // namespace tarnwel::discover
