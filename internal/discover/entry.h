#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "base/clock.h"
#include "platform/json/record.h"

namespace tarnwel::discover {

// What a person can do with a device. Lists show them in this order.
enum class Status : uint8_t {
    PairDirectly,  // speaks HomeKit or Matter itself and waits to be added
    CanBridge,     // a driver serves it, and has an account
    NeedsAccount,  // a driver serves it, and has none yet
    Bridged,       // in the home through this program, or the program itself
    InHome,        // paired by itself
    OtherHome,     // a Matter device of a fabric that the helper is not on
    Unsupported,
};

std::string_view Text(Status status);  // "pair-directly"
json::Value ToJson(const Status& status);
Result<void> FromJson(const json::Value& from, Status& status);

// One device on the network. The texts are the device's own, and may hold anything.
struct Entry {
    std::string Key;   // "hap:AA:BB:CC:DD:EE:FF", "ip:10.0.0.7", "mac:aa:bb:cc:dd:ee:ff"
    std::string Kind;  // "hap outlet", "googlecast", "ssdp", "arp", or the kind from an account
    std::string Name;
    std::string Brand;
    std::string Model;
    std::string Addr;
    std::string MAC;
    discover::Status Status = Status::Unsupported;
    std::vector<std::string> Sources;  // where it was seen: "mdns:hap", "ssdp", "arp", "account"
    std::string Driver;                // that can support it

    std::string Short() const;  // "kind|brand|model|status|key"
};
void Describe(json::Fields& fields, Entry& entry);

// The result of the latest scan.
struct Discovery {
    WallTime At;  // when it ended; zero before the first ends
    bool Running = false;
    std::vector<Entry> Devices;
};
void Describe(json::Fields& fields, Discovery& discovery);

// A row for each entry under a row of titles, for a terminal.
std::string Table(const std::vector<Entry>& entries);

}  // namespace tarnwel::discover
