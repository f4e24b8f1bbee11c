/*
 * Starts the saved Ring accounts and describes the driver to the server. For each account,
 * `startAccount` claims the devices that no earlier account has, resumes the client, builds a
 * `Login` for them and publishes the cameras separately. Pushes and battery checks then run beside
 * the login's own loop. The objects that those threads use live in `driver::Running`, while the
 * claims are shared by the accounts during one start only. The remaining functions turn saved
 * accounts into rows, entries and camera lists without asking Ring.
 */
#include "internal/drivers/ring/driver.h"

#include <map>

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/ring/camera.h"
#include "internal/drivers/ring/inventory.h"

namespace tarnwel::ring {
namespace {

constexpr auto pictureTimeout = std::chrono::seconds(15);

// Maps a device's key to the email of the account that shows it. Two logins of one family see the
// same devices.
using Claims = std::map<std::string, std::string>;

// The account's visible items, without those that an earlier account has. If that account hides a
// device, it is hidden for all.
std::vector<Item> claimItems(const Account& saved, Claims& claims, const Logf& logf) {
    std::vector<Item> items;
    for (const auto& item : saved.Items) {
        // A hidden device is claimed too, so a later account can't show it. `emplace` changes
        // nothing if the key is taken, so hiding it in a later account doesn't remove it from an
        // earlier one.
        if (item.Hidden) {
            claims.emplace(item.Key(), saved.Email);
        } else if (const auto [claim, isNew] = claims.emplace(item.Key(), saved.Email); isNew) {
            items.push_back(item);
            // A blank name is replaced by the label, so a lock named " " appears as "lock".
            items.back().Name = item.Label();
        } else {
            logf("ring {}: {} is also saved under {}; keeping that one", saved.Email, item.Name,
                 claim->second);
        }
    }
    return items;
}

// Used for publishing and for `savedCameras`, so both give a camera the same key and name.
driver::SavedCamera savedCamera(const Item& item) {
    return {.Key = item.Key(), .ID = item.ID, .Name = item.Label(), .Doorbell = item.Doorbell};
}

using Cameras = std::map<int64_t, CameraAccessory*>;  // by their ids

Cameras publishCameras(const driver::Env& env, const std::vector<Item>& items, Login& login,
                       driver::Running& running) {
    Cameras cameras;
    for (const auto& item : items) {
        if (!item.IsCamera()) continue;
        const auto published = driver::PublishCamera(
            env, running, savedCamera(item), pictureTimeout, [&](bridge::IDs& ids) {
                return std::make_unique<CameraAccessory>(login, item, ids, env.Ctx.Time(),
                                                         env.Logf);
            });
        if (!published) {
            // One camera that can't be published doesn't stop the others. It is also missing from
            // the returned map, so no pushes are requested for it.
            env.Logf("ring {}: {}", item.Name, published.error());
            continue;
        }
        // The cast holds because the function passed above makes nothing but `CameraAccessory`.
        auto* camera = static_cast<CameraAccessory*>(*published);
        // The callback keeps a bare pointer, so the camera must exist for as long as `login` hands
        // out polls.
        login.Follow([camera](const Polled& polled) { camera->Update(polled); });
        cameras[item.Number().value_or(0)] = camera;
    }
    return cameras;
}

void listenForPushes(const driver::Env& env, const Account& saved, const std::vector<Item>& items,
                     const Cameras& cameras, Login& login, driver::Running& running) {
    std::set<int64_t> ids;
    for (const auto& item : items) {
        const auto id = item.Number().value_or(0);
        // Intercoms count because their dings ring a bell through `PressBell`. A camera counts
        // only if it was published.
        if (item.Kind == kind::Intercom || cameras.contains(id)) ids.insert(id);
    }
    // Without a camera or an intercom no push listener is made.
    if (ids.empty()) return;

    // Copies the map and the log function, because the caller's map is gone when the first push
    // arrives. `login` can be a reference since `running` owns it.
    const auto pushed = [cameras, &login, logf = env.Logf](const PushEvent& event) {
        // A camera handles all its events itself. For other devices only a ding is tried, and
        // whatever has no bell to press is logged.
        if (const auto found = cameras.find(event.Camera); found != cameras.end()) {
            found->second->Event(event);
        } else if (event.What != PushEvent::Kind::Ding || !login.PressBell(event.Camera)) {
            logf("ring: push for camera {}, not in Home", event.Camera);
        }
    };
    auto& push = running.Objects.Make<Push>(env, saved, login.Client(), ids, pushed);
    login.RunBeside("ring push", [&push](const Context& context) { push.Run(context); });
}

// The health entry and the account's row both use this name. They must stay equal for the row to
// find its state.
std::string healthName(const Account& account) { return "Ring " + account.Email; }

void startAccount(const driver::Env& env, const Account& saved, Claims& claims,
                  driver::Running& running) {
    if (saved.Items.empty()) {
        env.Logf(
            "ring {}: no devices saved; run tarnwel-server ring devices, or add "
            "Ring again on the web page",
            saved.Email);
        return;
    }
    // Claims are made before the client is resumed, so they hold even if that fails and the
    // account shows nothing.
    auto items = claimItems(saved, claims, env.Logf);
    if (items.empty()) {
        env.Logf("ring {}: every device is hidden from Home", saved.Email);
        return;
    }
    const auto client = SharedClient(env, saved.Email);
    if (!client) {
        env.Logf("ring: couldn't resume the saved account: {}", client.error());
        return;
    }
    auto& login = running.Objects.Make<Login>(env.Ctx, *client, items, env.IDs, env.Logf);
    const auto& accessories = login.Accessories();
    // The cameras aren't among these; `publishCameras` publishes them one by one.
    running.Accessories.insert(running.Accessories.end(), accessories.begin(), accessories.end());

    // Runs in the background so that the start doesn't wait for Ring. The function holds copies of
    // the world, the email and the client pointer, because `saved` belongs to `start` and is gone
    // by then.
    if (std::ranges::any_of(items, BatteryIsUnknown)) {
        login.RunBeside("ring batteries", [world = driver::World(env), email = saved.Email,
                                           client = *client](const Context& context) {
            LearnBatteries(context, world, email, *client);
        });
    }
    // Must precede the pushes, which need the map, and `login.Run`, so that the cameras follow
    // from the first poll.
    const auto cameras = publishCameras(env, items, login, running);
    listenForPushes(env, saved, items, cameras, login, running);

    auto& health = env.Health.Add("ring", healthName(saved), accessories, health::Told::ByDriver);
    // Started last, when everything that depends on the polls is in place. `login` and `health`
    // refer to objects that outlive this function, so capturing them by reference works.
    health.Go([&](const Context& context) { login.Run(context, health.Reporter()); });
}

Result<driver::Running> start(const driver::Env& env) {
    // Only unreadable accounts fail the whole start. Trouble with a single account is logged and
    // the next one is tried.
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    Claims claims;
    // The saved order matters: the first account that has a device keeps it.
    for (const auto& account : saved) startAccount(env, account, claims, running);
    return running;
}

std::vector<driver::SavedCamera> savedCameras(const accounts::Lists& lists) {
    std::vector<driver::SavedCamera> cameras;
    Claims claims;
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        // Claims as `start` does, but silently, so a camera that is hidden or belongs to an
        // earlier account isn't listed here either.
        for (const auto& item : claimItems(account, claims, [](const std::string&) {})) {
            if (item.IsCamera()) cameras.push_back(savedCamera(item));
        }
    }
    return cameras;
}

cards::Account accountRow(const Account& account) {
    // The count includes hidden devices.
    return {.Kind = "Ring",
            .Name = account.Email,
            .Detail = Plural(account.Items.size(), "device", "devices"),
            .Health = {healthName(account)}};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.Email,
            .Label = Format("Ring account {} ({} devices)", account.Email, account.Items.size())};
}

// The running program also finds out which cameras have a battery.
void forgetAccess(Account& account) {
    // Blanks what changes without the user: the rotating token, the push credentials and the
    // battery findings. Names, `Hidden` and `SaveBattery` stay.
    account.Refresh.clear();
    account.FCM.reset();
    for (auto& item : account.Items) {
        item.Battery.reset();
        item.ShowsBattery = false;
    }
}

// We save no hardware addresses, but a linked account always includes all its devices.
void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        // An account without saved devices says nothing about what is linked, so it doesn't count.
        if (!account.Items.empty()) ours.HaveAllOf("ring");
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "ring",
        .Brand = "Ring",
        .MACs = {"90:48:6c", "9c:76:13", "a4:06:e9", "b0:09:da"},
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
        .Pages = devicePages,
        .Cameras = savedCameras,
        .CamerasVerb = "devices",
        .Linked = linked,
    };
}

}  // namespace tarnwel::ring
