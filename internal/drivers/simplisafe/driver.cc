#include "internal/drivers/simplisafe/driver.h"

#include <algorithm>

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "base/utf8.h"
#include "base/worker.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/simplisafe/camera.h"

namespace tarnwel::simplisafe {
namespace {

using driver::Env;
using driver::Running;

constexpr Duration pictureTimeout = std::chrono::seconds(15);

Control controlOf(const Account& account, const Logf& logf) {
    const auto control = ControlMode(account.Control);
    if (!control) logf("{}; using read-only", control.error());
    return control.value_or(Control::ReadOnly);
}

void startCamera(const Env& env, Running& running, System& system, const SavedCamera& saved) {
    const driver::SavedCamera bridge{.Key = system.Saved.Key(saved),
                                     .ID = saved.UUID,
                                     .Name = saved.Name.empty() ? "SimpliSafe camera" : saved.Name,
                                     .Doorbell = saved.IsDoorbell()};
    // Two users may share a system, so its cameras can be published already.
    if (std::ranges::count(running.Cameras, bridge.Key, &driver::CamServer::Key) > 0) return;

    CameraAccessory* camera = nullptr;
    const auto published =
        driver::PublishCamera(env, running, bridge, pictureTimeout, [&](bridge::IDs& ids) {
            auto made =
                std::make_unique<CameraAccessory>(system, saved, ids, env.Ctx.Time(), env.Logf);
            camera = made.get();
            return made;
        });
    if (!published) {
        return env.Logf("simplisafe camera {}: {}", OneLine(saved.UUID), published.error());
    }
    system.Watch(saved.UUID, *camera);
}

Result<const health::Entry*> startSystem(const Env& env, Running& running, System& system) {
    TRY(const auto accessories, system.Build(env.IDs));
    running.Accessories.insert(running.Accessories.end(), accessories.begin(), accessories.end());
    for (const auto& camera : system.Saved.Cameras) {
        if (!camera.Hidden && !camera.UUID.empty()) startCamera(env, running, system, camera);
    }
    auto& health = env.Health.Add("simplisafe", system.Saved.Label() + " " + system.Saved.Serial,
                                  accessories, health::Devices::Differ);
    health.Go([&](const Context& context) { system.Run(context, health.Reporter()); });
    return &health;
}

Listener tellingAll(const std::vector<System*>& systems, const health::Entry* health) {
    return {
        .OnEvent =
            [systems](const Event& event) {
                for (auto* system : systems) system->OnEvent(event);
            },
        .OnSubscribed =
            [systems] {
                for (auto* system : systems) system->Wake();
            },
        .IsAway = [health] { return health->Status().State == health::State::NoResponse; },
    };
}

Result<void> startAccount(const Env& env, Running& running, const Account& account) {
    auto& client = running.Devices.Keep(Resume(env.Ctx, env, account));
    const auto control = controlOf(account, env.Logf);
    std::vector<System*> systems;
    const health::Entry* health = nullptr;  // any of them, since they share the cloud
    for (const auto& saved : account.Systems) {
        auto& system = running.Devices.Make<System>(env.Ctx, client, saved, control, env.Logf);
        TRY(health, startSystem(env, running, system));
        systems.push_back(&system);
    }
    running.Devices.Make<Worker>(
        env.Ctx, "simplisafe",
        [&client, listener = tellingAll(systems, health), logf = env.Logf](const Context& life) {
            Listen(life, client, setting::Events.Get(), listener, logf);
        });
    return {};
}

Result<Running> start(const Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    Running running;
    for (const auto& account : saved) {
        if (!account.Systems.empty()) TRY(startAccount(env, running, account));
    }
    return running;
}

// "0A1B2C3D, 4E5F6071". Serials distinguish users, whose systems mostly have the same name.
std::string serialsOf(const Account& account) {
    return JoinTexts(account.Systems, ", ",
                     [](const SavedSystem& system) { return OneLine(system.Serial); });
}

cards::Account accountRow(const Account& account) {
    size_t devices = 0;
    for (const auto& system : account.Systems) {
        devices += 1 + system.Sensors.size() + system.Cameras.size();
    }
    return {.Kind = Maker,
            .Name = JoinTexts(account.Systems, ", ", &SavedSystem::Label),
            .Detail = Plural(devices, "device", "devices")};
}

std::vector<driver::SavedEntry> savedEntries(const accounts::Lists& lists) {
    const auto users = Accounts.In(lists).value_or(std::vector<Account>());
    std::vector<driver::SavedEntry> entries;
    for (const auto& user : users) {
        auto& entry = entries.emplace_back();
        entry.Ident = std::to_string(user.UserID);
        entry.Label = "SimpliSafe account";
        if (users.size() > 1) {
            entry.Label += user.Systems.empty() ? " without systems" : " of " + serialsOf(user);
        }
        entry.Record = driver::EncodeWithout({"token"}, json::Write(user));
    }
    return entries;
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "simplisafe",
        .Brand = Maker,
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = savedEntries,
        .Devices = makePages,
    };
}

}  // namespace tarnwel::simplisafe
