#pragma once

#include "internal/driver/kit/setting.h"

namespace tarnwel::ring::setting {

inline constexpr driver::Setting ClientID{"TARNWEL_RING_CLIENT_ID", "ring_official_android"};

// Addresses, without a slash at the end.
inline constexpr driver::Setting OAuth{"TARNWEL_RING_OAUTH", "https://oauth.ring.com"};
inline constexpr driver::Setting API{"TARNWEL_RING_API", "https://api.ring.com"};
// For location modes and the tickets of sockets.
inline constexpr driver::Setting AppAPI{"TARNWEL_RING_APP_API",
                                        "https://prd-api-us.prd.rings.solutions"};
inline constexpr driver::Setting Snapshots{"TARNWEL_RING_SNAPSHOTS", "https://app-snaps.ring.com"};
inline constexpr driver::Setting PushSend{"TARNWEL_RING_PUSH_SEND", "https://fcm.googleapis.com"};

}  // namespace tarnwel::ring::setting
