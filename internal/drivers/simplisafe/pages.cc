#include "base/text.h"
#include "internal/driver/kit/device_page.h"
#include "internal/drivers/simplisafe/account.h"
#include "internal/drivers/simplisafe/driver.h"
#include "internal/drivers/simplisafe/sensor.h"

// The settings pages of the saved alarms, sensors and cameras.
namespace tarnwel::simplisafe {
namespace {

constexpr std::string_view batteryHelp =
    "Home shows a picture up to 10 minutes old instead of asking the camera for a new one each "
    "minute.";

// An alarm, sensor or camera with its page. The pointers lead into the saved list.
struct device {
    cards::DeviceRef ref;
    const Account* account;
    const SavedSystem* system;
    SavedSensor* sensor = nullptr;  // if neither is set, it is the alarm
    SavedCamera* camera = nullptr;
};

std::vector<device> devicesOf(std::vector<Account>& saved) {
    std::vector<device> all;
    for (auto& account : saved) {
        for (auto& system : account.Systems) {
            all.push_back({{system.Key(), system.Label(), Maker, AlarmModel}, &account, &system});
            for (auto& sensor : system.Sensors) {
                const std::string kind(KindName(sensor.Type));
                if (sensor.Serial.empty() || kind.empty()) continue;
                const cards::DeviceRef ref{system.Key(sensor), sensor.Label(), Maker, kind};
                all.push_back({ref, &account, &system, &sensor});
            }
            for (auto& camera : system.Cameras) {
                if (camera.UUID.empty()) continue;
                const cards::DeviceRef ref{system.Key(camera), camera.Label(), Maker,
                                           camera.Product()};
                all.push_back({ref, &account, &system, nullptr, &camera});
            }
        }
    }
    return all;
}

cards::Fact homeMay(const Account& account) {
    const auto control = ControlMode(account.Control).value_or(Control::ReadOnly);
    if (control == Control::Full) return {"Home may", "arm, disarm, lock and unlock"};
    if (control == Control::ReadOnly) return {"Home may", "only show them"};
    return {"Home may", "arm and lock; disarming and unlocking stay in SimpliSafe's app"};
}

void describeAlarm(cards::DevicePage& page, const device& alarm) {
    page.What = "Alarm (the base station)";
    page.Facts = {{"Serial number", alarm.system->Serial},
                  homeMay(*alarm.account),
                  {"In Home", "always, as its sensors report through it"}};
}

void describeSensor(cards::DevicePage& page, const device& shown) {
    const auto& sensor = *shown.sensor;
    page.What = KindLabel(sensor.Type);
    page.Facts = {{"SimpliSafe system", shown.system->Label()}, {"Serial number", sensor.Serial}};
    if (sensor.Type == SensorType::Lock) page.Facts.push_back(homeMay(*shown.account));
    driver::OfferChoices(page, {.Hidden = sensor.Hidden});
}

void describeCamera(cards::DevicePage& page, const device& shown) {
    const auto& camera = *shown.camera;
    page.What = camera.Model == OutdoorCamera ? "Outdoor camera" : "Camera";
    if (camera.IsDoorbell()) page.What = "Video doorbell";
    page.Facts = {{"SimpliSafe system", shown.system->Label()},
                  driver::BatteryFact(camera.Battery)};
    driver::OfferChoices(page, {.Hidden = camera.Hidden, .SaveBattery = camera.SaveBattery},
                         camera.Battery ? batteryHelp : "");
}

std::vector<cards::DeviceRef> list(const driver::World& world) {
    auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    std::vector<cards::DeviceRef> refs;
    for (const auto& one : devicesOf(saved)) refs.push_back(one.ref);
    return refs;
}

std::optional<cards::DevicePage> pageOf(const driver::World& world, const std::string& key) {
    auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    for (const auto& one : devicesOf(saved)) {
        if (one.ref.Key != key) continue;
        cards::DevicePage page{.Name = one.ref.Name, .Maker = Maker, .Add = "simplisafe"};
        if (one.sensor != nullptr) {
            describeSensor(page, one);
        } else if (one.camera != nullptr) {
            describeCamera(page, one);
        } else {
            describeAlarm(page, one);
        }
        return page;
    }
    return std::nullopt;
}

// Saves the choice for every user who has the device. Otherwise another user's account would still
// show a hidden device.
Result<void> choose(std::vector<Account>& saved, const std::string& key, driver::Choices choices) {
    bool found = false;
    for (const auto& one : devicesOf(saved)) {
        if (one.ref.Key != key) continue;
        found = true;
        if (one.sensor != nullptr) {
            one.sensor->Hidden = choices.Hidden;
        } else if (one.camera != nullptr) {
            one.camera->Hidden = choices.Hidden;
            one.camera->SaveBattery = choices.SaveBattery && one.camera->Battery;
        } else {
            return Errorf("the SimpliSafe alarm {} has no choices to save", one.system->Serial);
        }
    }
    if (!found) return Errorf("no SimpliSafe device {} in accounts.json", key);
    return {};
}

}  // namespace

cards::DeviceSettings makePages(const driver::World& world) {
    return {
        .List = [world] { return list(world); },
        .Page = [world](const std::string& key) { return pageOf(world, key); },
        .Save =
            [world](const std::string& key, const json::Value& values) {
                return Accounts.Update(world, [&](std::vector<Account>& saved) {
                    return choose(saved, key, driver::ChoicesOf(values));
                });
            },
    };
}

}  // namespace tarnwel::simplisafe
