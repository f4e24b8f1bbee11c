/*
 * Builds the settings pages of the devices in the saved Ring accounts: the list of them, a page
 * for one key, and the saving of its choices. The three callbacks from devicePages hold a copy of
 * the World and load the accounts again on each call, so nothing is cached between calls. Choices
 * such as hiding a device go into the saved accounts, whereas a camera's switches are read and
 * written over the network with the account's shared client. Building a page sends the camera no
 * request; that happens when the Read or Write callback in the page runs.
 */
#include <algorithm>
#include <utility>

#include "base/text.h"
#include "internal/driver/kit/device_page.h"
#include "internal/drivers/ring/account.h"
#include "internal/drivers/ring/cloud/api.h"
#include "internal/drivers/ring/driver.h"

// The settings page of each saved device.
namespace tarnwel::ring {
namespace {

using cards::CameraAnswer;
using cards::CameraSetting;
using driver::World;

constexpr std::pair<std::string_view, std::string_view> kindLabels[] = {
    {"security-panel", "Alarm"},
    {"contact", "Contact sensor"},
    {"motion", "Motion sensor"},
    {"flood", "Leak sensor"},
    {"light", "Light"},
    {"siren", "Siren"},
    {"smoke", "Smoke alarm"},
    {"co", "Carbon monoxide alarm"},
    {"smoke-co", "Smoke and carbon monoxide alarm"},
    {"switch", "Switch"},
    {"dimmer", "Dimmer"},
    {"lock", "Lock"},
    {"temperature", "Temperature sensor"},
    {"camera", "Camera"},
    {"chime", "Chime"},
    {"mode", "Modes"},
    {"intercom", "Intercom"},
};

constexpr std::string_view batteryHelp =
    "While it runs on its battery, Home shows a picture up to 10 minutes old instead of asking the "
    "camera for a new one every 10 seconds.";

// The doorbell test must come before the table, which looks only at the kind. A kind that the
// table lacks is shown as it is stored.
std::string labelOf(const Item& item) {
    if (item.IsCamera() && item.Doorbell) return "Doorbell";
    for (const auto& [kind, label] : kindLabels) {
        if (kind == item.Kind) return std::string(label);
    }
    return item.Kind;
}

// Both pointers lead into the vector given to findItem, so they hold only while that vector lives
// and isn't changed in size. Both are null if no item has the key.
struct owned {
    Account* account = nullptr;
    Item* item = nullptr;
};

// The first item with this key, or none.
owned findItem(std::vector<Account>& saved, const std::string& key) {
    for (auto& account : saved) {
        const auto item = std::ranges::find(account.Items, key, &Item::Key);
        if (item != account.Items.end()) return {&account, &*item};
    }
    return {};
}

std::vector<cards::DeviceRef> listDevices(const World& world) {
    std::vector<cards::DeviceRef> devices;
    // Accounts that can't be loaded count as none, so the list is then empty.
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        for (const auto& item : account.Items) {
            devices.push_back(
                {.Key = item.Key(), .Name = item.Label(), .Maker = "Ring", .Model = item.Model()});
        }
    }
    return devices;
}

// The settings stored in a camera.

struct cameraSwitch {
    // Names the switch in both directions: settingsOf sends it out, and asksFor looks it up in the
    // values that come back.
    const char* key;
    const char* group;
    const char* label;
    const char* help;
    CameraSwitch set;
};

// Positions points to these switches, and exchange compares the addresses to find a switch again
// in the second read. So each must remain a single object that outlives the calls.
constexpr cameraSwitch motionSwitch{"motion", "Motion", "Motion detection",
                                    "Turned off, the camera doesn't record or tell you about "
                                    "motion, and Home's pictures of it stop "
                                    "changing.",
                                    SetMotionDetection};
constexpr cameraSwitch lightSwitch{"light", "Light and siren", "Light on", "", SetLight};
constexpr cameraSwitch sirenSwitch{"siren", "Light and siren", "Siren sounding",
                                   "Ring stops the siren by itself after a while.", SetSiren};

using Positions = std::vector<std::pair<const cameraSwitch*, bool>>;

struct remoteCamera {
    std::shared_ptr<Client> client;
    int64_t id = 0;

    // Motion detection takes a request of its own, and if either request fails, the whole read
    // fails. A light or siren that the camera lacks gets no entry, so exchange can't try to write
    // it.
    Result<Positions> Read(const Context& context) const {
        TRY(const auto camera, FindCamera(context, *client, id));
        TRY(const bool detects, MotionDetection(context, *client, id));
        Positions positions{{&motionSwitch, detects}};
        if (camera.HasLight()) positions.emplace_back(&lightSwitch, camera.LightOn());
        if (camera.HasSiren()) positions.emplace_back(&sirenSwitch, camera.SirenOn());
        return positions;
    }
};

std::vector<CameraSetting> settingsOf(const Positions& positions) {
    std::vector<CameraSetting> settings;
    for (const auto& [which, on] : positions) {
        settings.push_back({.Key = which->key,
                            .Group = which->group,
                            .Label = which->label,
                            .Help = which->help,
                            .Value = on ? "1" : "0"});
    }
    return settings;
}

// A missing key or any text other than the wanted "1" or "0" asks for nothing. That is why empty
// values lead to no write.
bool asksFor(const cards::CameraValues& values, const std::string& key, bool on) {
    const auto value = values.find(key);
    return value != values.end() && value->second == (on ? "1" : "0");
}

// Reads the camera, writes the values that differ, and then reads it again.
Result<CameraAnswer> exchange(const Context& context, const remoteCamera& camera,
                              const cards::CameraValues& values) {
    TRY(const auto before, camera.Read(context));
    CameraAnswer answer{.Settings = settingsOf(before)};
    Positions written;
    // Only the opposite of the current position is looked for. If motion reads as on and the
    // values hold "0" for it, set is called with false; if they hold "1", the switch is skipped.
    for (const auto& [which, on] : before) {
        if (!asksFor(values, which->key, !on)) continue;
        if (const auto set = which->set(context, *camera.client, camera.id, !on)) {
            written.emplace_back(which, !on);
        } else {
            // A failed write is noted and the loop goes on, so the other switches still get their
            // turn.
            answer.Problems.push_back(Format("{}: {}", which->label, set.error()));
        }
    }

    // Nothing was tried, so the first read still holds and a second one is spared. After a failed
    // write the camera is read again, since Problems isn't empty then.
    if (written.empty() && answer.Problems.empty()) return answer;
    const auto after = camera.Read(context);
    // Without a second read, the answer keeps the positions from before the writes.
    if (!after) {
        answer.Problems.push_back("Couldn't read the camera again to check: " +
                                  after.error().Text());
        return answer;
    }
    answer.Settings = settingsOf(*after);
    for (const auto& [which, on] : written) {
        // Looks for the same switch in the opposite position. After motion was written as off, an
        // entry for motion that is on means that the write had no effect. A switch that is absent
        // from the second read isn't reported.
        if (std::ranges::count(*after, std::pair(which, !on)) == 0) continue;
        answer.Problems.push_back(Format("{}: the camera kept its old value", which->label));
    }
    return answer;
}

cards::Camera cameraOf(const World& world, const Account& account, const Item& item) {
    // The email and number are copied because the account and item belong to a vector that is gone
    // once pageOf returns.
    const auto write = [world, email = account.Email, id = item.Number().value_or(0)](
                           const Context& context, const cards::CameraValues& values) {
        // The inner function gives TRY a place to return an error to. Such an error becomes the
        // Failure of the whole answer, while trouble with a single switch ends up in Problems.
        const auto answer = [&]() -> Result<CameraAnswer> {
            TRY(auto client, SharedClient(world, email));
            return exchange(context, {std::move(client), id}, values);
        }();
        return answer ? *answer : CameraAnswer{.Failure = answer.error()};
    };
    // Read is a write without values: exchange then returns after its first read.
    return {.Key = item.Key(),
            .Name = item.Label(),
            .Read = [write](const Context& context) { return write(context, {}); },
            .Write = write};
}

std::optional<cards::DevicePage> pageOf(const World& world, const std::string& key) {
    // Must stay a named variable until the page is complete, because account and item point into
    // it.
    auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    const auto [account, item] = findItem(saved, key);
    if (item == nullptr) return std::nullopt;

    cards::DevicePage page{.Name = item->Label(),
                           .Maker = "Ring",
                           .What = labelOf(*item),
                           .Facts = {{"Ring account", account->Email}},
                           .Add = "ring"};
    if (item->IsCamera()) {
        page.Camera = cameraOf(world, *account, *item);
        page.Facts.push_back(item->Battery ? driver::BatteryFact(*item->Battery)
                                           : cards::Fact{"Battery", "not known yet"});
    }
    if (item->HasEvents() && !account->GetsEvents()) {
        page.Facts.push_back({item->IsCamera() ? "Rings, motion and recordings" : "Rings",
                              Format("off: set {} to turn them on", setting::PushKey.Variable)});
    }
    // A camera whose battery state isn't known yet counts as having a battery, so it gets the help
    // text too.
    const bool mayHaveBattery = item->IsCamera() && item->Battery.value_or(true);
    driver::OfferChoices(page, {.Hidden = item->Hidden, .SaveBattery = item->SaveBattery},
                         mayHaveBattery ? batteryHelp : "");
    return page;
}

// Changes every item with this key, not just the first, so a device that is saved in two accounts
// has the same choices in both. SaveBattery is left as it was for anything but a camera.
Result<void> save(const World& world, const std::string& key, const driver::Choices& choices) {
    return Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        bool found = false;
        for (auto& account : saved) {
            for (auto& item : account.Items) {
                if (item.Key() != key) continue;
                found = true;
                item.Hidden = choices.Hidden;
                if (item.IsCamera()) item.SaveBattery = choices.SaveBattery;
            }
        }
        if (!found) return Errorf("no Ring device {} in accounts.json", key);
        return {};
    });
}

}  // namespace

cards::DeviceSettings devicePages(const World& world) {
    return {
        .List = [world] { return listDevices(world); },
        .Page = [world](const std::string& key) { return pageOf(world, key); },
        .Save =
            [world](const std::string& key, const json::Value& values) {
                return save(world, key, driver::ChoicesOf(values));
            },
    };
}

}  // namespace tarnwel::ring
