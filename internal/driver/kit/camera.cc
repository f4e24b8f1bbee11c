/*
 * Publishes a camera on its own bridge and carries the settings made in Home over a restart.
 * PublishCamera opens the bridge, has the accessory made with its ids, restores the saved settings
 * and only then hands the services to the bridge. The accessory and its HomeChoices end up in
 * `running.Objects`, where the bridge's callbacks refer to them. Settings are stored by instance
 * id, so a saved value finds its characteristic only while the ids stay the same from one start to
 * the next.
 */
#include "internal/driver/kit/camera.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/jsonfile/jsonfile.h"

namespace tarnwel::driver {

// These names are the file's format: with another name, the choices in existing files would be
// lost.
static void Describe(json::Fields& fields, choices& all) {
    fields("numbers", all.numbers);
    fields("texts", all.texts);
}

namespace {

// HomeKit's categories.
constexpr int ipCamera = 17;
constexpr int videoDoorbell = 18;

constexpr const char* choicesFile = "choices.json";

// Settings that only Home changes. Other writable characteristics move the camera or start a view.
constexpr hap::TypeCode choiceTypes[] = {
    hap::characteristic::Active,
    hap::characteristic::HomeKitCameraActive,
    hap::characteristic::EventSnapshotsActive,
    hap::characteristic::PeriodicSnapshotsActive,
    hap::characteristic::RecordingAudioActive,
    hap::characteristic::SelectedRecording,
    hap::characteristic::StreamingEnabled,
    hap::characteristic::OperatingModeIndicator,
    hap::characteristic::MotionEnabled,
    hap::characteristic::CameraZones,
    hap::characteristic::Mute,
};

// The type alone isn't enough: where a camera offers it only for reading, Home can't have chosen
// the value.
bool isChoice(const hap::Characteristic& one) {
    return (one.Perms & hap::Write) != 0 && std::ranges::count(choiceTypes, one.Type) > 0;
}

// Returns the object that keeps Home's choices.
Result<std::unique_ptr<HomeChoices>> prepare(const Env& env, bridge::Bridge& bridge,
                                             const std::string& key, Camera& accessory) {
    TRY(auto services, accessory.Services());
    // Must come before the services are moved to the bridge. It also means that the bridge gets
    // them with the restored values and not with the defaults.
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

Result<Camera*> PublishCamera(const Env& env, Running& running, const SavedCamera& camera,
                              Duration pictureTimeout, const CameraMaker& make) {
    // Two servers would share one folder and one identity.
    if (std::ranges::count(running.Cameras, camera.Key, &CamServer::Key) > 0) {
        return Error("saved twice; keeping the first");
    }
    TRY(auto bridge, OpenCamera(env, camera, env.Settings, env.Ctx.Time()));
    auto made = make(*bridge);
    // No TRY here: the accessory exists by now and must be closed before it is destroyed. On this
    // return it goes before the bridge that gave it its ids, since locals are destroyed in reverse
    // order.
    auto choices = prepare(env, *bridge, camera.Key, *made);
    if (!choices) {
        made->Close();
        return choices.error();
    }

    // Nothing below returns an error, so `running` changes only on success. The accessory is kept
    // first and the choices second. Objects destroys the last one first, so the choices go while
    // the accessory still exists.
    auto& accessory = running.Objects.Keep(std::move(made));
    const auto forgetUnpaired = [&server = *bridge->Server,
                                 &kept = running.Objects.Keep(*std::move(choices))] {
        if (!server.Paired()) kept.Forget();
    };
    // Needed at the start too: the pairing may be gone while the file still holds the choices of
    // the former home.
    forgetUnpaired();
    bridge->Server->Changed = forgetUnpaired;
    // Env is gone after Start, so the context and the timeout are copied. Each picture gets a
    // deadline of its own, and the end of `life` cuts it short.
    bridge->Server->Snapshot = [&accessory, life = env.Ctx, pictureTimeout](uint64_t, int, int) {
        return accessory.Picture(Scope(life, pictureTimeout));
    };
    // Only the pointer to the bridge moves, so the callbacks' reference to its server stays valid.
    running.Cameras.push_back(
        {.Key = camera.Key, .Bridge = std::move(bridge), .Camera = &accessory});
    return &accessory;
}

hap::ServicePtr AddDoorbell(hap::Builder& builder, const std::string& name,
                            std::vector<hap::ServicePtr> linked) {
    auto bell = builder.AddPrimary("doorbell", hap::service::Doorbell,
                                   {hap::Name(name), hap::SwitchEvent()});
    // The pointers are shared, so this changes the camera's own services. It has to happen before
    // `linked` is moved away.
    for (const auto& service : linked) service->Primary = false;
    bell->Linked = std::move(linked);
    return bell;
}

Result<std::unique_ptr<HomeChoices>> HomeChoices::Open(const std::string& folder,
                                                       const std::vector<hap::ServicePtr>& services,
                                                       Clock& clock, Logf logf) {
    auto path = files::Join(folder, choicesFile);
    TRY(const auto from, jsonfile::Load<choices>(path));
    // The constructor is private, out of reach for make_unique. The object must stay at one
    // address, because `saver` and `self` refer to it.
    return std::unique_ptr<HomeChoices>(
        new HomeChoices(std::move(path), services, from, clock, std::move(logf)));
}

HomeChoices::HomeChoices(std::string givenPath, const std::vector<hap::ServicePtr>& services,
                         const choices& from, Clock& clock, Logf givenLogf)
    : path(std::move(givenPath)),
      logf(std::move(givenLogf)),
      saver(
          clock, "camera choices", [this] { return jsonfile::SaveChange(path, current(), saved); },
          logf) {
    // Notes the values before anything is restored, since Forget() goes back to them. After the
    // writes below it would be too late.
    for (const auto& service : services) {
        for (const auto& one : service->Chars) {
            if (isChoice(*one)) kept[Format("{}", one->IID)] = {one, one->Value()};
        }
    }
    for (const auto& [id, number] : from.numbers) write(id, number);
    for (const auto& [id, text] : from.texts) write(id, text);
    saved = current();
    // Watching begins last, so the restoring itself doesn't count as a change to save.
    for (const auto& [id, one] : kept) one.of->Watch(self.Get());
}

// The values are watched by now, so the reset is saved like a choice of Home's. Repeated calls do
// no harm: write() skips what already has its initial value.
void HomeChoices::Forget() const {
    for (const auto& [id, one] : kept) write(id, one.initial);
}

void HomeChoices::write(const std::string& id, const hap::Value& value) const {
    const auto found = kept.find(id);
    if (found == kept.end()) return;  // the camera no longer has it
    auto& to = *found->second.of;
    // The file has 1 for a switch that is on, while the characteristic holds true, so the saved
    // value is brought into its format before the comparison. Equal values aren't written, which
    // spares the camera a needless command.
    if (to.Value() == hap::Normalize(to.Format, value)) return;
    const hap::Accessory alone;
    const auto written = hap::WriteAsController(alone, to, value);
    // A refused value costs only this setting. The loops in the constructor and in Forget() go on
    // with the next one.
    if (!written) logf("camera: restoring Home's setting {}: {}", id, written.error());
}

choices HomeChoices::current() const {
    choices now;
    for (const auto& [id, one] : kept) {
        const auto value = one.of->Value();
        if (value.Text() != nullptr) {
            // An empty text is left out, so the next start doesn't write it.
            if (!value.Text()->empty()) now.texts[id] = *value.Text();
        } else if (!value.IsNothing()) {
            // Truth values become 0 or 1, so switches and whole numbers share one map. A
            // characteristic without a value is left out.
            now.numbers[id] = value.Truth() != nullptr ? value.TruthOr() : value.WholeOr();
        }
    }
    return now;
}

}  // namespace tarnwel::driver
