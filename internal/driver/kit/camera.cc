#include "internal/driver/kit/camera.h"

namespace tarnwel::driver {
namespace {

// HomeKit's categories.
constexpr int ipCamera = 17;
constexpr int videoDoorbell = 18;

}  // namespace

Result<std::unique_ptr<bridge::Bridge>> OpenCamera(const Home& home, const SavedCamera& camera,
                                                   const Settings& settings, Clock& clock) {
    TRY(auto opened,
        bridge::Bridge::Open(bridge::CameraDir(home.Dir, camera.Key), camera.Name, clock));
    auto& server = *opened->Server;
    if (!settings.Code.empty()) server.Code = settings.Code;
    server.Category = camera.Doorbell ? videoDoorbell : ipCamera;
    if (settings.Verbose) server.Logf = home.Logf;
    return opened;
}

}  // namespace tarnwel::driver
