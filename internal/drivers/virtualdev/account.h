#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "internal/driver/kit/saved.h"

namespace tarnwel::virtualdev {

// The kinds of device.
inline constexpr std::string_view Switch = "switch";
inline constexpr std::string_view Outlet = "outlet";

inline constexpr int64_t MaxSeconds = 86400;

// One saved device.
struct Account {
    std::string ID;  // Home identifies the device by it
    std::string Name;
    std::string Kind{Switch};
    int64_t Seconds = 0;  // the delay until it turns itself off; 0: it stays on

    Result<void> Validate() const;
};

void Describe(json::Fields& fields, Account& account);

inline constexpr driver::SavedList<Account> Accounts{"virtual"};

}  // namespace tarnwel::virtualdev
