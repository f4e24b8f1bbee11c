#include "internal/driver/kit/camera.h"

#include <algorithm>

#include "base/utf8.h"
#include "internal/driver/kit/home_choices.h"

namespace tarnwel::driver {
namespace {

// HomeKit's categories.
constexpr int ipCamera = 17;
constexpr int videoDoorbell = 18;

// Returns the object that keeps Home's choices.
Result<std::unique_ptr<HomeChoices>> prepare(const Env& env, bridge::Bridge& bridge,
                                             const std::string& key, CameraAccessory& accessory) {
    TRY(auto services, accessory.Services());
    TRY(auto choices,
        HomeChoices::Open(bridge::CameraDir(env.Dir, key), services, env.Ctx.Time(), env.Logf));
    TRY(bridge.PrepareAccessory(key, std::move(services)));
    return choices;
}

}  // namespace

Result<std::unique_ptr<bridge::Bridge>> OpenCamera(const World& world, const SavedCamera& camera,
                                                   const Settings& settings, Clock& clock) {
    // The name may come from a cloud, and appears in the log.
    TRY(auto opened, bridge::Bridge::Open(bridge::CameraDir(world.Dir, camera.Key),
                                          OneLine(camera.Name), clock));
    auto& server = *opened->Server;
    if (!settings.Code.empty()) server.Code = settings.Code;
    server.Category = camera.Doorbell ? videoDoorbell : ipCamera;
    server.Logf = world.Logf;
    if (settings.Verbose) server.Trace = world.Logf;
    return opened;
}

Result<CameraAccessory*> PublishCamera(const Env& env, Running& running, const SavedCamera& camera,
                                       Duration pictureTimeout, const CameraMaker& make) {
    // Two servers would share one folder and one identity.
    if (std::ranges::count(running.Cameras, camera.Key, &CamServer::Key) > 0) {
        return Error("saved twice; keeping the first");
    }
    TRY(auto bridge, OpenCamera(env, camera, env.Settings, env.Ctx.Time()));
    auto made = make(*bridge);
    auto choices = prepare(env, *bridge, camera.Key, *made);
    if (!choices) {
        made->Close();
        return choices.error();
    }

    auto& accessory = running.Devices.Keep(std::move(made));
    const auto forgetUnpaired = [&server = *bridge->Server,
                                 &kept = running.Devices.Keep(*std::move(choices))] {
        if (!server.Paired()) kept.Forget();
    };
    forgetUnpaired();
    bridge->Server->Changed = forgetUnpaired;
    bridge->Server->Snapshot = [&accessory, life = env.Ctx, pictureTimeout](uint64_t, int, int) {
        return accessory.Picture(Scope(life, pictureTimeout));
    };
    running.Cameras.push_back(
        {.Key = camera.Key, .Bridge = std::move(bridge), .Camera = &accessory});
    return &accessory;
}

hap::ServicePtr AddDoorbell(hap::Builder& builder, const std::string& name,
                            std::vector<hap::ServicePtr> linked) {
    auto bell = builder.AddPrimary("doorbell", hap::service::Doorbell,
                                   {hap::Name(name), hap::SwitchEvent()});
    for (const auto& service : linked) service->Primary = false;
    bell->Linked = std::move(linked);
    return bell;
}

}  // namespace tarnwel::driver
