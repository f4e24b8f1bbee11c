#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "internal/driver/kit/saved.h"

// The saved brokers, and how the subcommand and the card change them. Changes take effect at the
// next start.
namespace tarnwel::mqtt {

// Home can switch the first three; the others are sensors.
inline constexpr std::array<std::string_view, 7> Types = {
    "switch", "outlet", "lightbulb", "contact", "motion", "temperature", "humidity",
};

// A device behind a broker, as described by its owner. It reports its state on the Get topics,
// which may be filters, and takes commands on the Set topics.
struct Thing {
    std::string ID;  // unique in its account; Home identifies the thing by it
    std::string Name;
    std::string Type;  // one of Types
    std::string Get;
    std::string Set;
    std::string OnValue;        // the payload for on, open or detected; empty: "true"
    std::string OffValue;       // empty: "false"
    std::string GetBrightness;  // for a lightbulb, 0 to 100
    std::string SetBrightness;
    bool Retain = false;  // whether the broker keeps our commands

    // Checks that the thing is complete and that no broker would disconnect because of it.
    Result<void> Check() const;
    bool Settable() const;
    bool Dimmable() const { return !GetBrightness.empty() || !SetBrightness.empty(); }
    std::string_view Payload(bool on) const;
};

void Describe(json::Fields& fields, Thing& thing);

// The filters to subscribe to, without repetition, for the things that pass their Check.
std::vector<std::string> TopicsOf(const std::vector<Thing>& things);

// A topic consists of levels with "/" between them. In a filter, the level "+" matches any one
// level, and a last level "#" matches any number of them, even none.
bool Match(std::string_view filter, std::string_view topic);

// A broker with its things.
struct Account {
    std::string ID;
    std::string Host;  // "host:port"
    std::string Name;
    std::string User;
    std::string Password;
    std::vector<Thing> Things;

    std::string Label() const;  // for people
    std::string DeviceKey(const Thing& thing) const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"mqtt"};

// Saves a broker that a person typed, without ID and things, and returns the saved record. A broker
// at the same address is replaced; it keeps its ID, its things and, unless a new one is given, its
// name.
Result<Account> Link(const driver::World& world, Account typed);

// `broker` is an account's ID or Host. A thing with the same name is replaced, and keeps its ID.
Result<Thing> AddThing(const driver::World& world, std::string_view broker, Thing thing);
Result<void> RemoveThing(const driver::World& world, std::string_view broker,
                         std::string_view nameOrID);

}  // namespace tarnwel::mqtt
