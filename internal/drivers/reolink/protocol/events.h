#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "internal/drivers/reolink/protocol/conn.h"

// A camera reports motion on an open connection or, if it sleeps between events, with a post to a
// web address.
namespace tarnwel::reolink::protocol {

inline constexpr ErrorKind ErrNoWebhook{
    "reolink: the camera can't call the helper when it wakes (no HaCfg)"};

// Several can be true at once.
struct Event {
    bool Motion = false;
    bool Still = false;  // a report without motion, such as a doorbell's
    bool Doorbell = false;
    bool Awake = false;
    bool Asleep = false;

    bool operator==(const Event&) const = default;
};

// Subscribes to the reports and calls `onEvent` on the caller's thread: with Awake once the camera
// has answered, and for each report. Returns when the context ends, or when the connection fails or
// is silent for `idle` although it was asked something meanwhile.
Error Alarms(const Context& context, Conn& conn, Duration idle,
             const std::function<void(const Event&)>& onEvent);
// Returns nothing if the report is about another channel.
std::optional<Event> ParseAlarms(std::string_view document);

struct Webhook {
    bool Enable = false;
    std::string URL;
};
// Fails with ErrNoWebhook if the camera lacks the feature.
Result<Webhook> ReadWebhook(const Context& context, Conn& conn);
// Reads it back, and fails if the camera didn't keep it.
Result<void> SetWebhook(const Context& context, Conn& conn, std::string_view url);
// Parses the body of a post. Fails if it names another UID than `uid`; either may be missing.
Result<Event> ParseWebhook(std::string_view body, std::string_view uid);

}  // namespace tarnwel::reolink::protocol
