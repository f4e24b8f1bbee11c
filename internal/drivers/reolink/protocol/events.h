#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "internal/drivers/reolink/protocol/conn.h"

// How a camera tells of motion: in reports on an open connection, or, if it sleeps in between, in a
// post to a web address.
namespace tarnwel::reolink::protocol {

inline constexpr ErrorKind ErrNoWebhook{
    "reolink: the camera can't call the helper when it wakes (no HaCfg)"};

// Several may hold at once.
struct Event {
    bool Motion = false;
    bool Still = false;  // a report without motion, also one of the doorbell
    bool Doorbell = false;
    bool Awake = false;
    bool Asleep = false;

    bool operator==(const Event&) const = default;
};

// Subscribes, tells `onEvent` that the camera is Awake, and then of each report, on the caller's
// thread. It returns when the context ends, the connection fails or is silent for `idle`.
Error Alarms(const Context& context, Conn& conn, Duration idle,
             const std::function<void(const Event&)>& onEvent);
// Nothing if the report isn't about the camera's own channel.
std::optional<Event> ParseAlarms(std::string_view document);

struct Webhook {
    bool Enable = false;
    std::string URL;
};
// ErrNoWebhook from a camera without the feature.
Result<Webhook> ReadWebhook(const Context& context, Conn& conn);
// An empty address switches it off. Succeeds only if the camera then reports the same.
Result<void> SetWebhook(const Context& context, Conn& conn, std::string_view url);
// The body of a post. If both it and the caller name a UID, they must be the same.
Result<Event> ParseWebhook(std::string_view body, std::string_view uid);

}  // namespace tarnwel::reolink::protocol
