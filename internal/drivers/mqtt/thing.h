#pragma once

#include <array>
#include <string>
#include <string_view>
#include <vector>

#include "base/result.h"
#include "platform/json/record.h"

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

}  // namespace tarnwel::mqtt
