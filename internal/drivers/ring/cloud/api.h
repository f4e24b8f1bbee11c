#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "internal/drivers/ring/cloud/client.h"
#include "internal/drivers/ring/cloud/records.h"

// The driver's requests to Ring's cloud. They fail like Client::Do, or if a member of the answer
// has the wrong type.
namespace tarnwel::ring {

// The account.

Result<std::string> Email(const Context& context, Client& client);
// Fails if the answer has none of the lists.
Result<Devices> RingDevices(const Context& context, Client& client);
Result<std::vector<Place>> Locations(const Context& context, Client& client);
// Registers the push token for this installation's notifications. Ring forgets it with the next
// session.
Result<void> RegisterPush(const Context& context, Client& client, const std::string& token);

// Cameras and doorbells.

Result<Camera> FindCamera(const Context& context, Client& client, int64_t id);
Result<void> SetLight(const Context& context, Client& client, int64_t id, bool on);
Result<void> SetSiren(const Context& context, Client& client, int64_t id, bool on);
Result<bool> MotionDetection(const Context& context, Client& client, int64_t id);
Result<void> SetMotionDetection(const Context& context, Client& client, int64_t id, bool on);
using CameraSwitch = decltype(&SetLight);

// Turns on push notifications for these events of a camera or an intercom.
Result<void> Subscribe(const Context& context, Client& client, int64_t id, bool dings,
                       bool motions);
// Returns the next picture taken after `after` (zero: any picture). Ring waits up to 10 s for it.
Result<Picture> Snapshot(const Context& context, Client& client, int64_t id, WallTime after);
// Returns an event's picture. `uuid` comes from the event's notification.
Result<Picture> SnapshotByUUID(const Context& context, Client& client, std::string_view uuid);
Result<std::string> SignalTicket(const Context& context, Client& client);  // for one live view

// Chimes and intercoms.

// `kind` is "ding" or "motion".
Result<void> PlaySound(const Context& context, Client& client, int64_t id, std::string_view kind);
// A `time` of zero ends the snooze.
Result<void> Snooze(const Context& context, Client& client, int64_t id, std::chrono::minutes time);
Result<void> Unlock(const Context& context, Client& client, int64_t id);

// Locations.

Result<LocationMode> GetLocationMode(const Context& context, Client& client,
                                     const std::string& location);
Result<void> SetLocationMode(const Context& context, Client& client, const std::string& location,
                             std::string_view mode);
Result<Ticket> GetTicket(const Context& context, Client& client, const std::string& location);

}  // namespace tarnwel::ring
