/*
 * Holds the addresses and app identifiers for talking to Ring and to the push service, each a
 * named setting with a default. Code reads a setting with Get() and puts its own path behind it,
 * so what counts here is the exact form of each value: with or without scheme, port or list.
 */
#pragma once

#include "internal/driver/kit/setting.h"

namespace tarnwel::ring::setting {

inline constexpr driver::Setting ClientID{"TARNWEL_RING_CLIENT_ID", "ring_official_android"};

// Addresses, without a slash at the end.
inline constexpr driver::Setting OAuth{"TARNWEL_RING_OAUTH", "https://oauth.ring.com"};
// Paths such as "/clients_api/ring_devices" bring their own slash.
inline constexpr driver::Setting API{"TARNWEL_RING_API", "https://api.ring.com"};
// For location modes and socket tickets.
inline constexpr driver::Setting AppAPI{"TARNWEL_RING_APP_API",
                                        "https://prd-api-us.prd.rings.solutions"};
inline constexpr driver::Setting Snapshots{"TARNWEL_RING_SNAPSHOTS", "https://app-snaps.ring.com"};

// For live views: a host, and hosts with their ports.
inline constexpr driver::Setting Signalling{"TARNWEL_RING_SIGNALLING",
                                            "api.prod.signalling.ring.devices.a2z.com"};
// The pieces are joined into a single text by the compiler, so each entry but the last must end
// with its comma.
inline constexpr driver::Setting STUN{"TARNWEL_RING_STUN",
                                      "stun.kinesisvideo.us-east-1.amazonaws.com:443,"
                                      "stun.kinesisvideo.us-east-2.amazonaws.com:443,"
                                      "stun.kinesisvideo.us-west-2.amazonaws.com:443,"
                                      "stun.l.google.com:19302"};

// For notifications: the app at Firebase, and that service's hosts.
inline constexpr driver::Setting PushKey{"TARNWEL_RING_PUSH_KEY", ""};
inline constexpr driver::Setting PushProject{"TARNWEL_RING_PUSH_PROJECT", "ring-17770"};
inline constexpr driver::Setting PushApp{"TARNWEL_RING_PUSH_APP",
                                         "1:876313859327:android:e10ec6ddb3c81f39"};
inline constexpr driver::Setting PushCheckIn{"TARNWEL_RING_PUSH_CHECKIN",
                                             "https://android.clients.google.com"};
inline constexpr driver::Setting PushInstallations{"TARNWEL_RING_PUSH_INSTALLATIONS",
                                                   "https://firebaseinstallations.googleapis.com"};
inline constexpr driver::Setting PushRegistrations{"TARNWEL_RING_PUSH_REGISTRATIONS",
                                                   "https://fcmregistrations.googleapis.com"};
// A host and port without a scheme, unlike the addresses around it.
inline constexpr driver::Setting PushLink{"TARNWEL_RING_PUSH_LINK", "mtalk.google.com:5228"};
// parsePNC appends "/fcm/send/" and a token to this to form a push endpoint.
inline constexpr driver::Setting PushSend{"TARNWEL_RING_PUSH_SEND", "https://fcm.googleapis.com"};

}  // namespace tarnwel::ring::setting
