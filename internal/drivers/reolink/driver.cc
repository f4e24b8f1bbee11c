/*
 * Turns the saved Reolink accounts into running cameras. Starting reads the accounts, publishes an
 * accessory for those that are complete, gives it a settings page and a health entry, and then
 * opens the listeners for motion. One camera that can't be published is logged and left out, but
 * an unreadable account list fails the whole start. What a running camera learns about itself goes
 * back to the file through callbacks, to be there at the next start.
 */
#include "internal/drivers/reolink/driver.h"

#include "base/text.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/reolink/alerts.h"
#include "internal/drivers/reolink/command.h"
#include "internal/drivers/reolink/wizard.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

constexpr Duration pictureTimeout = 30s;

// Takes the name as text, so it also works for an account that never became an accessory, as in
// "reolink A: no address saved".
void logAbout(const driver::World& world, std::string_view name, std::string_view line) {
    world.Logf("reolink {}: {}", name, line);
}

// Saves a learned value for the next start. Returns whether the file changed. Failures are only
// logged, because the program works without it.
bool remember(const driver::World& world, const Account& camera,
              const std::function<void(Account&)>& edit) {
    // Gives false if the edit leaves the account as it was, and also if the account has been
    // removed meanwhile. Neither is an error.
    const auto changed = Amend(world, camera, edit);
    if (!changed) logAbout(world, camera.Label(), changed.error().Text());
    return changed.value_or(false);
}

AccessoryOptions optionsFor(const driver::Env& env, const Account& camera) {
    const driver::World& world = env;
    // The callbacks hold copies of `world` and `camera`, because they are called long after this
    // function has returned. The edit gets the account as it is in the file, so the copy's age
    // doesn't matter to the other fields.
    const auto sized = [world, camera](const PictureSize& size) {
        remember(world, camera, [&](Account& saved) {
            saved.MainWidth = size.Width;
            saved.MainHeight = size.Height;
            saved.MainFPS = size.FPS;
        });
    };
    const auto viewsRead = [world, camera](const std::vector<protocol::View>& views) {
        // Stays quiet if the file already had these views, so the hint about the next start
        // appears only when a restart would change something.
        if (!remember(world, camera, [&](Account& saved) { saved.Views = views; })) return;
        logAbout(
            world, camera.Label(),
            Format("{} saved views; Home has their switches from the next start", views.size()));
    };
    const auto onMains = [world, camera] {
        remember(world, camera, [](Account& saved) { saved.OnMains = true; });
    };
    return {.Dial = OnlyTo(camera, world, NetDialer(camera, world)),
            .Logf = env.Logf,
            .PictureLife = camera.HasBattery() ? env.Settings.PicturePeriod : Duration(),
            .OnSize = sized,
            .OnViews = viewsRead,
            .OnMains = onMains};
}

Result<Accessory*> publish(const driver::Env& env, driver::Running& running,
                           const Account& camera) {
    // With a UID the address may be missing, because the search over UDP finds a camera by its
    // UID.
    if (camera.UID.empty() && camera.Access.Addr().IsNone()) return Error("no address saved");
    // The UID or the serial number is what tells this camera from others; an address alone could
    // belong to another one tomorrow.
    if (camera.UID.empty() && camera.Serial.empty()) {
        return Error("no UID or serial number saved; set it up again");
    }
    // Captures by reference, so it must not be called after `publish` has returned.
    const auto make = [&](bridge::IDs& ids) {
        return std::make_unique<Accessory>(env.Ctx, camera, ids, optionsFor(env, camera));
    };
    const driver::SavedCamera saved{.Key = camera.DeviceKey(), .Name = camera.Label()};
    TRY(auto* made, driver::PublishCamera(env, running, saved, pictureTimeout, make));
    // The downcast relies on `make` building nothing but an `Accessory`.
    return static_cast<Accessory*>(made);
}

zone::Zone zoneOf(const driver::Settings& settings) {
    if (settings.TimeZone.empty()) return zone::Zone::Local();
    // A zone name that can't be loaded counts as none, so a typing error there doesn't keep the
    // cameras from starting.
    return zone::Zone::Load(settings.TimeZone).value_or(zone::Zone::Local());
}

// The page's functions point into the accessory and its steering, so the accessory has to outlive
// the page.
cards::Camera pageOf(Accessory& camera, const zone::Zone& zone) {
    auto& steering = camera.Steering();
    return {
        .Key = camera.Saved.DeviceKey(),
        .Name = camera.Saved.Label(),
        .Read = std::bind_front(&Accessory::Settings, &camera),
        .Write = [&camera, zone](
                     const Context& context,
                     const auto& values) { return camera.SetSettings(context, values, zone); },
        .Look = std::bind_front(&Steering::Look, &steering),
        .Turn = std::bind_front(&Steering::Turn, &steering),
        .GoTo = std::bind_front(&Steering::GoToView, &steering),
        .Save = std::bind_front(&Steering::SaveView, &steering),
    };
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    std::vector<Accessory*> cameras;
    const auto zone = zoneOf(env.Settings);
    for (const auto& camera : saved) {
        const auto published = publish(env, running, camera);
        if (!published) {
            logAbout(env, camera.Label(), published.error().Text());
            // Skips the page, the health entry and the listeners' tables too, since `cameras`
            // holds just the published ones.
            continue;
        }
        cameras.push_back(*published);
        running.CameraPages.push_back(pageOf(**published, zone));
        auto& health = env.Health.Add("reolink", camera.Label());
        health.Ready();  // no request has been made yet
        // Set before `Start`, so that the camera has its reporter from its first request on.
        cameras.back()->Reached = health.Reporter();
        cameras.back()->Start();
    }
    // Depends on the saved accounts, not on the published ones: even with no camera running, the
    // mail server can then recognise one that is set up later.
    if (!saved.empty()) running.Objects.Make<Listeners>(env.Ctx, env, cameras);
    return running;
}

cards::Account accountRow(const Account& camera) {
    const auto* kind = camera.ShowsBattery() ? "battery camera" : "camera";
    return {.Kind = "Reolink",
            .Name = camera.Label(),
            .Detail = camera.Model.empty() ? kind : camera.Model};
}

driver::SavedEntry savedEntry(const Account& camera) {
    const auto model = camera.Model.empty() ? "" : " (" + camera.Model + ")";
    // Joins all three, because a camera may lack a UID or a serial number. One with just serial 7
    // gives "/7/".
    return {.Ident = Format("{}/{}/{}", camera.UID, camera.Serial, camera.Name),
            .Label = "Reolink camera " + camera.Label() + model};
}

// The running program also finds out its power supply and the size of its pictures.
void forgetAccess(Account& camera) {
    camera.Access = {};
    camera.OnMains = false;
    camera.MainWidth = camera.MainHeight = camera.MainFPS = 0;
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "reolink",
        .Brand = "Reolink",
        .CamerasOnly = true,
        .Command = [](const driver::Call& call) { return RunCommand(call); },
        .Start = start,
        .Integration = [](const driver::World& world) { return std::vector{Wizard(world)}; },
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
    };
}

}  // namespace tarnwel::reolink
