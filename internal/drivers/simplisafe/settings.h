#pragma once

#include "internal/driver/kit/setting.h"

// Addresses and identifiers for SimpliSafe's cloud, which expects the maker's iOS app.
namespace tarnwel::simplisafe {

namespace setting {
using driver::Setting;

inline constexpr Setting SignIn{"TARNWEL_SIMPLISAFE_SIGN_IN", "https://auth.simplisafe.com"};
inline constexpr Setting API{"TARNWEL_SIMPLISAFE_API", "https://api.simplisafe.com/v1"};
inline constexpr Setting Audience{"TARNWEL_SIMPLISAFE_AUDIENCE", "https://api.simplisafe.com/"};
inline constexpr Setting Media{"TARNWEL_SIMPLISAFE_MEDIA", "https://media.simplisafe.com"};
inline constexpr Setting AppHub{"TARNWEL_SIMPLISAFE_APP_HUB",
                                "https://app-hub.prd.aser.simplisafe.com"};
inline constexpr Setting Events{"TARNWEL_SIMPLISAFE_EVENTS",
                                "wss://socketlink.prd.aser.simplisafe.com"};
inline constexpr Setting IdentifyType{"TARNWEL_SIMPLISAFE_IDENTIFY_TYPE",
                                      "com.simplisafe.connection.identify"};
inline constexpr Setting ClientID{"TARNWEL_SIMPLISAFE_CLIENT_ID",
                                  "42aBZ5lYrVW12jfOuu3CQROitwxg9sN5"};
inline constexpr Setting Redirect{
    "TARNWEL_SIMPLISAFE_REDIRECT",
    "com.simplisafe.mobile://auth.simplisafe.com/ios/com.simplisafe.mobile/callback"};
// The name and version of the app's sign-in library, as JSON in base64.
inline constexpr Setting SDK{"TARNWEL_SIMPLISAFE_SDK",
                             "eyJ2ZXJzaW9uIjoiMi4zLjIiLCJuYW1lIjoiQXV0aDAuc3dpZnQiLCJlbnYiOnsic3dpZ"
                             "nQiOiI1LngiLCJpT1MiOiIxNi4zIn19"};

}  // namespace setting

inline constexpr const char* UserAgent =
    "Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1.15 (KHTML, like Gecko) "
    "Version/15.0 Safari/605.1.15";

}  // namespace tarnwel::simplisafe
