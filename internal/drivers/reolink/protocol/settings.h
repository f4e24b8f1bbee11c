#pragma once

#include <map>
#include <string>
#include <vector>

#include "internal/cards/camera.h"
#include "internal/drivers/reolink/protocol/conn.h"
#include "platform/zone/zone.h"

namespace tarnwel::reolink::protocol {

using Choice = cards::Option;
using Setting = cards::CameraSetting;  // an Action's value is always "0"

// Returns this camera's settings, always in the same order.
Result<std::vector<Setting>> Settings(const Context& context, Conn& conn);

struct Changed {
    // The settings, read back after the change. Fails only if an exchange fails; earlier changes
    // stay.
    Result<std::vector<Setting>> Settings;
    // Texts for the user, one for each invalid value and each value that the camera didn't accept.
    std::vector<std::string> Problems;
};

// `changes` are values by key; keys that this camera lacks are ignored. The action "clock" sets the
// camera to the time of the context's clock in `zone`.
Changed SetSettings(const Context& context, Conn& conn,
                    const std::map<std::string, std::string>& changes, const zone::Zone& zone);

}  // namespace tarnwel::reolink::protocol
