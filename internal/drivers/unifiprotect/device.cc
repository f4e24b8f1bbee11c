/*
 * Shows a console's cameras in HomeKit and keeps them up to date by polling. Console::Build must
 * come before Run, because each HomeCamera gets its accessory there and Follow uses it. A
 * successful poll hands one Bootstrap to every camera, which compares its timestamps with those it
 * saw last to find new motion and rings. A failed poll only marks the cameras as missed.
 */
#include "internal/drivers/unifiprotect/device.h"

#include <algorithm>

#include "base/text.h"
#include "homekit/hap/builder.h"

namespace tarnwel::unifiprotect {
namespace {

constexpr auto pollPeriod = std::chrono::seconds(3);
// After this long, a doorbell event is too old to show.
constexpr auto maxSilence = std::chrono::seconds(15);

// HomeKit wants a revision of numbers and dots, so other text is dropped: 4.69.55 stays, 4.69-beta
// becomes empty.
std::string firmware(const std::string& text) {
    return text.find_first_not_of("0123456789.") == text.npos ? text : "";
}

// Finds the access to the console that has these cameras, whatever its address is now.
auto accessTo(const driver::World& world, const std::vector<Device>& cameras) {
    return [=]() -> std::optional<Access> {
        const auto saved = Accounts.Load(world).value_or(std::vector<Account>());
        // When two consoles list a camera, OnePerCamera leaves it with the later one, so a client
        // doesn't switch to the earlier. One shared camera is enough for a match.
        for (const auto& console : OnePerCamera(saved)) {
            const auto& all = console.Cameras;
            const auto found =
                std::ranges::find_first_of(all, cameras, {}, &Device::ID, &Device::ID);
            if (found != all.end()) return console;
        }
        return std::nullopt;
    };
}

}  // namespace

HomeCamera::HomeCamera(Device device)
    : device(std::move(device)), motion(hap::MotionDetected()), active(hap::StatusActive()) {}

Result<hap::AccessoryPtr> HomeCamera::Build(hap::IDSource& ids) {
    const auto name = device.Name.empty() ? "Protect camera" : device.Name;
    hap::Builder builder(ids, device.Key(),
                         {.Name = name,
                          .Manufacturer = "Ubiquiti",
                          .Model = device.Model.empty() ? "UniFi Protect" : device.Model,
                          .Serial = device.Mac.empty() ? device.ID : device.Mac,
                          .Firmware = firmware(device.Firmware)});
    builder
        .Add("motion", hap::service::MotionSensor,
             {motion, active, hap::StatusFault(), hap::Name(name)})
        ->Primary = !device.Doorbell;
    if (device.Doorbell) {
        bell = builder.AddPrimary("doorbell", hap::service::Doorbell, {hap::SwitchEvent()});
    }
    TRY(accessory, builder.Build());
    accessory->Await();
    return accessory;
}

void HomeCamera::Follow(const Bootstrap& bootstrap) {
    const auto& all = bootstrap.Cameras;
    // The search runs backwards, so the last entry counts if an ID is listed twice.
    const auto now = std::ranges::find(all.rbegin(), all.rend(), device.ID, &Camera::ID);
    const bool well = now != all.rend() && now->IsConnected;
    well ? accessory->Answered() : accessory->Lost();
    active->SetValue(well);
    if (now == all.rend()) return;

    // Motion that began and ended between two polls still shows until the next one.
    motion->SetValue(now->IsMotionDetected || (last && now->LastMotion > last->LastMotion));
    // The first poll has nothing to compare with, so old rings stay silent. Later, 5 followed by 9
    // is one press, however many rings there were.
    if (bell && last && now->LastRing > last->LastRing) hap::Press(*bell, hap::SinglePress);
    last = *now;
}

Console::Console(const driver::World& world, const Account& account)
    : client(world, {account, accessTo(world, account.Cameras)}),
      cameras(account.Cameras.begin(), account.Cameras.end()) {}

Result<std::vector<hap::AccessoryPtr>> Console::Build(hap::IDSource& ids) {
    std::vector<hap::AccessoryPtr> accessories;
    for (auto& camera : cameras) {
        TRY(auto accessory, camera.Build(ids));
        accessories.push_back(std::move(accessory));
    }
    return accessories;
}

void Console::Run(const Context& context, const driver::Report& report) {
    driver::Poller(context.Time(), pollPeriod).Run(context, report, [this](const Context& life) {
        return poll(life);
    });
}

Result<void> Console::poll(const Context& context) {
    const auto bootstrap = client.Bootstrap(context);
    // A request cut short by the end of the context says nothing about the console, so the cameras
    // aren't marked.
    if (context.Ended()) return context.Cause();

    if (!bootstrap) {
        std::ranges::for_each(cameras, &HomeCamera::Missed);
        return bootstrap.error();
    }
    const auto now = context.Time().Now().Mono;
    // The time in heard moves only when a poll succeeds. One missed poll makes a gap of 6 s, and
    // rings in it are still reported. Five make 18 s, and Forget then has to run before Follow to
    // keep them silent.
    if (now - std::exchange(heard, now) > maxSilence) {
        std::ranges::for_each(cameras, &HomeCamera::Forget);
    }
    for (auto& camera : cameras) camera.Follow(*bootstrap);
    return {};
}

}  // namespace tarnwel::unifiprotect
