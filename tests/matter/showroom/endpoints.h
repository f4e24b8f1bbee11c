#pragma once

#include <functional>
#include <vector>

#include "matter/device/device.h"
#include "matter/dm/node.h"

namespace tarnwel {

// One endpoint for each kind of device that the program supports. Devices that a controller can
// move follow it at once.
std::vector<dm::Endpoint> ShowroomEndpoints(const device::Device& device, Clock& clock);

}  // namespace tarnwel
