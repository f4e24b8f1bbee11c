#pragma once

#include <vector>

#include "internal/cards/camera.h"
#include "internal/drivers/reolink/protocol/conn.h"
#include "platform/zone/zone.h"

namespace tarnwel::reolink::protocol {

using Choice = cards::Option;
using Setting = cards::CameraSetting;  // an Action's value is always "0"

// Returns this camera's settings, always in the same order.
Result<std::vector<Setting>> Settings(const Context& context, Conn& conn);

// Returns the settings as they are after the changes, if any, and a problem for each invalid value
// and each value that the camera didn't accept. Fails only if an exchange fails; earlier changes
// stay. Keys that this camera lacks are ignored. The action "clock" sets the camera to the time of
// the context's clock in `zone`.
cards::CameraAnswer SetSettings(const Context& context, Conn& conn,
                                const cards::CameraValues& changes, const zone::Zone& zone);

}  // namespace tarnwel::reolink::protocol
