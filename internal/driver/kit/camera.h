#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "homekit/hap/builder.h"
#include "internal/driver/driver.h"

// Each camera is paired separately, on a bridge of its own.
namespace tarnwel::driver {

// The camera's bridge, with the main bridge's setup code. `clock` must outlive it.
Result<std::unique_ptr<bridge::Bridge>> OpenCamera(const World& world, const SavedCamera& camera,
                                                   const Settings& settings, Clock& clock);

class CameraAccessory : public Camera {
public:
    virtual Result<std::vector<hap::ServicePtr>> Services() = 0;  // see hap::Builder
    virtual Result<Bytes> Picture(const Context& context) = 0;    // the JPEG that Home shows
};

using CameraMaker = std::function<std::unique_ptr<CameraAccessory>(bridge::IDs&)>;

// Opens the camera's bridge, has `make` build the accessory with that bridge's ids, and adds both
// to `running`, which is published when all drivers have started. Home waits `pictureTimeout` for a
// picture. A failure leaves `running` unchanged, and closes and destroys an accessory that was
// made.
Result<CameraAccessory*> PublishCamera(const Env& env, Running& running, const SavedCamera& camera,
                                       Duration pictureTimeout, const CameraMaker& make);

// Adds the part "doorbell", for hap::Press. It replaces the camera's `linked` services (its stream,
// microphone and speaker) as the primary service.
hap::ServicePtr AddDoorbell(hap::Builder& builder, const std::string& name,
                            std::vector<hap::ServicePtr> linked);

}  // namespace tarnwel::driver
