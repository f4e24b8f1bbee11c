/*
 * Keeps one table that ties each option's name to its field in Counts and its maximum, so that
 * lookups and range checks share it.
 */
#include "internal/helper/counts.h"

#include "base/text.h"

namespace tarnwel::helper {

namespace {

constexpr countOption options[] = {
    {"timers", &Counts::Timers, 49},   {"alerts", &Counts::Alerts, 49},
    {"dates", &Counts::Dates, 49},     {"numbers", &Counts::Numbers, 49},
    {"modes", &Counts::Modes, 9},      {"counters", &Counts::Counters, 24},
    {"started", &Counts::Started, 1},  {"hooks", &Counts::Hooks, 49},
    {"weather", &Counts::Weather, 1},  {"compares", &Counts::Compares, 49},
    {"sensors", &Counts::Sensors, 49},
};
constexpr size_t core = 3;  // the first three, which share their own error text

}  // namespace

std::span<const countOption> countOptions() { return options; }

const countOption& countOption::Of(int Counts::*count) {
    // The search has no end of its own, so the field must be in the table.
    const countOption* option = options;
    while (option->Count != count) option++;
    return *option;
}

Result<void> Counts::CheckMore() const {
    // Skips timers, alerts and dates, so these must stay first in the table. The first count out
    // of range ends the check.
    for (const auto& option : countOptions().subspan(core)) {
        if (!option.Allows(this->*option.Count)) {
            return Errorf("-{} is 0 to {}", option.Name, option.Max);
        }
    }
    return {};
}

}  // namespace tarnwel::helper
