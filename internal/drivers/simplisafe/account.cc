/*
 * Turns a finished sign-in into a saved account, and reopens that account later. Link exchanges
 * the pasted code, asks the cloud for the user's systems with their sensors and cameras, merges
 * the result with what was saved before, and stores it as the last step. Along with the systems
 * goes a record of gaps in the cloud's answers, which lets the merge tell a device that was
 * removed from one that was merely left out. Old choices are merged twice: first those of the
 * saved users of the same system, then those of the account being replaced, so that its own win.
 */
#include "internal/drivers/simplisafe/account.h"

#include <algorithm>
#include <set>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/driver/kit/login_token.h"
#include "internal/drivers/simplisafe/sensor.h"

namespace tarnwel::simplisafe {
namespace {

using Say = std::function<void(const std::string&)>;

constexpr int supportedGeneration = 3;
constexpr size_t serialTailSize = 4;  // distinguishes systems by name

// A lone system is named after the maker. With several, the serial 0012ab34 gives "SimpliSafe
// ab34". The minimum keeps the offset from falling below zero when the serial has fewer than four
// characters.
std::string nameOf(const Base& base, bool oneOfSeveral) {
    const auto& serial = base.Serial;
    if (!oneOfSeveral || serial.empty()) return Maker;
    return "SimpliSafe " + serial.substr(serial.size() - std::min(serial.size(), serialTailSize));
}

// Systems in `unread` don't appear in `systems`, while those in the other two sets do. One
// unusable sensor or camera is enough to put a system into its set, even if the rest of the list
// was fine.
struct survey {
    std::vector<SavedSystem> systems;
    // Ids of systems for which the cloud's answer was incomplete. Their saved devices stay.
    std::set<int64_t> unread;
    std::set<int64_t> withoutSensors;
    std::set<int64_t> withoutCameras;
};

void addSensors(survey& found, SavedSystem& system, const std::vector<SensorInfo>& sensors,
                const Say& say) {
    for (const auto& sensor : sensors) {
        if (sensor.Serial.empty() || !sensor.Type) {
            found.withoutSensors.insert(system.SID);
            continue;
        }
        const auto kind = KindName(*sensor.Type);
        // A type without a kind isn't a gap in the answer, so the system isn't marked. If the list
        // is otherwise complete, an old entry with this serial isn't kept.
        if (kind.empty()) continue;
        const std::string name(TrimUtf8(sensor.Name));
        // An empty name is stored as empty, so that the merge can put the old one in its place.
        // The serial stands in for it only in the line for the user.
        system.Sensors.push_back({.Serial = sensor.Serial, .Type = *sensor.Type, .Name = name});
        say(Format("{} {}", kind, OneLine(name.empty() ? sensor.Serial : name)));
    }
}

void addCameras(survey& found, SavedSystem& system, const std::vector<CameraInfo>& cameras,
                const Say& say) {
    for (const auto& camera : cameras) {
        if (camera.UUID.empty()) {
            found.withoutCameras.insert(system.SID);
            continue;
        }
        const std::string name(TrimUtf8(camera.Settings.Name));
        // The outdoor model counts as running on a battery even if the cloud doesn't mention that
        // feature.
        system.Cameras.push_back({
            .UUID = camera.UUID,
            .Name = name,
            .Model = camera.Model,
            .Doorbell = camera.Features.Doorbell,
            .Battery = camera.Features.Battery || camera.Model == OutdoorCamera,
        });
        say("camera " + OneLine(name.empty() ? camera.UUID : name));
    }
}

// Without the list of subscriptions there is nothing to merge, so that failure ends the sign-in. A
// failure to list one system's sensors only marks the system, and the others are still read.
Result<survey> findSystems(const Context& context, Client& client, const Say& say) {
    const auto subscriptions = api::Subscriptions(context, client);
    if (!subscriptions) {
        return Wrap("couldn't list the SimpliSafe account's systems", subscriptions.error());
    }
    survey found;
    for (const auto& subscription : *subscriptions) {
        const auto& base = subscription.Location.System;
        // Version 0 or an empty serial means that details are missing, not that the system is
        // unsupported. Marking it as unread makes inherit copy the old entry whole, whereas a
        // system of another generation is skipped without a mark and its old entry isn't kept.
        if (base.Version == 0 || base.Serial.empty()) {
            say(Format("system {}: the cloud sent no details", subscription.SID));
            found.unread.insert(subscription.SID);
            continue;
        }
        if (base.Version != supportedGeneration) {
            say(Format("skipped system {}: only SimpliSafe 3 systems work with the helper",
                       OneLine(base.Serial)));
            continue;
        }
        // The count includes subscriptions that are unread or skipped, so a name can carry the end
        // of its serial even if only one system is saved.
        SavedSystem system{.SID = subscription.SID,
                           .Serial = base.Serial,
                           .Name = nameOf(base, subscriptions->size() > 1)};
        if (const auto sensors = api::Sensors(context, client, system.SID)) {
            addSensors(found, system, *sensors, say);
        } else {
            say(Format("system {}: couldn't list its sensors: {}", OneLine(base.Serial),
                       sensors.error()));
            found.withoutSensors.insert(system.SID);
        }
        // A missing list and an empty one differ: an empty one says that there are no cameras and
        // lets the old ones go, a missing one keeps them.
        if (base.Cameras) {
            addCameras(found, system, *base.Cameras, say);
        } else {
            found.withoutCameras.insert(system.SID);
        }
        found.systems.push_back(std::move(system));
    }
    return found;
}

// Keeps the owner's choices, and whatever the cloud left out this time.
void keepWhatWasKnown(SavedSystem& system, const SavedSystem& old) {
    // Matches devices by serial or UUID and can run several times on one system. Hidden is
    // overwritten each time, so the last caller decides, but a name is only filled in where the
    // cloud sent none.
    for (auto& sensor : system.Sensors) {
        const auto was = std::ranges::find(old.Sensors, sensor.Serial, &SavedSensor::Serial);
        if (was == old.Sensors.end()) continue;
        sensor.Hidden = was->Hidden;
        if (sensor.Name.empty()) sensor.Name = was->Name;
    }
    for (auto& camera : system.Cameras) {
        const auto was = std::ranges::find(old.Cameras, camera.UUID, &SavedCamera::UUID);
        if (was == old.Cameras.end()) continue;
        camera.Hidden = was->Hidden;
        camera.SaveBattery = was->SaveBattery;
        camera.Doorbell |= was->Doorbell;  // once a doorbell, always a doorbell
        camera.Battery |= was->Battery;
        if (camera.Name.empty()) camera.Name = was->Name;
        if (camera.Model.empty()) camera.Model = was->Model;
    }
}

// Without this, a device that another user of the system has hidden would reappear after a second
// sign-in.
void keepChoicesOf(const std::vector<Account>& users, std::vector<SavedSystem>& systems) {
    // The account that is being replaced may be among these users. It doesn't matter in which
    // order they come, because inherit applies its choices again at the end.
    for (const auto& user : users) {
        for (auto& system : systems) {
            const auto was = std::ranges::find(user.Systems, system.SID, &SavedSystem::SID);
            if (was != user.Systems.end()) keepWhatWasKnown(system, *was);
        }
    }
}

// Adds the old devices that the new list lacks.
template <class Device>
void keepMissing(std::vector<Device>& devices, const std::vector<Device>& old,
                 std::string Device::*id) {
    // The condition looks at `devices` while it grows, so an ID that occurs twice in `old` is
    // added once. The two lists must not be the same vector.
    std::ranges::copy_if(old, std::back_inserter(devices), [&](const Device& one) {
        return std::ranges::count(devices, one.*id, id) == 0;
    });
}

// Old devices are added only where the survey has a gap; elsewhere their absence means that they
// were removed. An empty control word means that the user chose nothing this time, so the saved
// one stays.
void inherit(Account& account, const Account& old, const survey& found) {
    if (account.Control.empty()) account.Control = old.Control;
    for (auto& system : account.Systems) {
        const auto was = std::ranges::find(old.Systems, system.SID, &SavedSystem::SID);
        if (was == old.Systems.end()) continue;
        if (found.withoutSensors.contains(system.SID)) {
            keepMissing(system.Sensors, was->Sensors, &SavedSensor::Serial);
        }
        if (found.withoutCameras.contains(system.SID)) {
            keepMissing(system.Cameras, was->Cameras, &SavedCamera::UUID);
        }
        keepWhatWasKnown(system, *was);
    }
    // Of the old systems that weren't found, only the unread ones are copied. A system that's no
    // longer listed disappears from the account.
    std::ranges::copy_if(old.Systems, std::back_inserter(account.Systems),
                         [&](const auto& system) { return found.unread.contains(system.SID); });
}

std::string nameOr(std::string_view name, std::string_view other) {
    return std::string(TrimUtf8(name).empty() ? other : name);
}

// Three failures get different advice: text without a code should be copied again, a refused code
// needs a fresh start, and other errors, such as a broken connection, are passed on with their
// cause.
Result<void> signIn(const Context& context, Client& client, const SignedIn& signedIn) {
    const auto code = CodeFrom(signedIn.Pasted);
    if (!code) {
        return Error("that doesn't hold a SimpliSafe sign-in code; copy the whole line again");
    }
    const auto exchanged = client.Exchange(context, *code, signedIn.Verifier);
    if (exchanged) return {};
    if (!BadLogin(exchanged.error())) {
        return Wrap("couldn't sign in to SimpliSafe", exchanged.error());
    }
    return Error(
        "SimpliSafe didn't take that sign-in; it may have been used already. Start again for a "
        "fresh one");
}

}  // namespace

// An empty word gives full control, which agrees with Account::ControlWord. The words have to
// match exactly, including their case.
Result<Control> ControlMode(std::string_view word) {
    if (word.empty() || word == "control") return Control::Full;
    if (word == "arm-only") return Control::ArmOnly;
    if (word == "read-only") return Control::ReadOnly;
    return Errorf("simplisafe: control {}: want control, arm-only or read-only", Quote(word));
}

std::string SavedSensor::Label() const { return nameOr(Name, KindName(Type)); }

std::string SavedCamera::Label() const { return nameOr(Name, "SimpliSafe Camera"); }

std::string SavedCamera::Product() const {
    const std::string family = IsDoorbell() ? "Video Doorbell Pro" : "SimpliCam";
    return Model.empty() ? family : family + " " + Model;
}

std::string SavedSystem::Label() const { return nameOr(Name, Maker); }
// Keys are built from serials and UUIDs, not from names, so renaming a device doesn't change its
// key. The extra ":camera:" keeps a camera apart from a sensor, as in simplisafe:S1:camera:U1 and
// simplisafe:S1:X1.
std::string SavedSystem::Key() const { return "simplisafe:" + Serial; }
std::string SavedSystem::Key(const SavedSensor& sensor) const {
    return Key() + ":" + sensor.Serial;
}
std::string SavedSystem::Key(const SavedCamera& camera) const {
    return Key() + ":camera:" + camera.UUID;
}

// These names are the saved format, so changing one would lose what users have stored under it. An
// omitted field reads back as the member's default, which is the same empty or false value.
void Describe(json::Fields& fields, SavedSensor& sensor) {
    fields("serial", sensor.Serial);
    fields("type", sensor.Type);
    fields("name", sensor.Name, json::OmitEmpty);
    fields("hidden", sensor.Hidden, json::OmitEmpty);
}

void Describe(json::Fields& fields, SavedCamera& camera) {
    fields("uuid", camera.UUID);
    fields("name", camera.Name, json::OmitEmpty);
    fields("model", camera.Model, json::OmitEmpty);
    fields("doorbell", camera.Doorbell, json::OmitEmpty);
    fields("battery", camera.Battery, json::OmitEmpty);
    fields("hidden", camera.Hidden, json::OmitEmpty);
    fields("save_battery", camera.SaveBattery, json::OmitEmpty);
}

void Describe(json::Fields& fields, SavedSystem& system) {
    fields("sid", system.SID);
    fields("serial", system.Serial);
    fields("name", system.Name, json::OmitEmpty);
    fields("sensors", system.Sensors, json::OmitEmpty);
    fields("cameras", system.Cameras, json::OmitEmpty);
}

void Describe(json::Fields& fields, Account& account) {
    fields("user_id", account.UserID);
    fields("token", account.Token);
    fields("control", account.Control, json::OmitEmpty);
    fields("systems", account.Systems, json::OmitEmpty);
}

std::unique_ptr<Client> Resume(const Context& life, const driver::World& world,
                               const Account& account) {
    using LoginToken = driver::LoginToken<Account, Token>;
    // Copies the user ID instead of referring to the account, because the client keeps this
    // function and may outlive the account it was made from.
    const auto isThis = [id = account.UserID](const Account& saved) { return saved.UserID == id; };
    return std::make_unique<Client>(life, world.NewClient({}), account.Token,
                                    LoginToken::Keeper(std::make_shared<LoginToken>(
                                        world, Accounts, &Account::Token, isThis, account.Token)));
}

Result<Account> Link(const Context& context, const driver::World& world, const SignedIn& signedIn,
                     const Say& say) {
    Client client(context, world.NewClient({}));
    TRY(signIn(context, client, signedIn));
    TRY(auto found, findSystems(context, client, say));
    TRY(const auto users, Accounts.Load(world));
    // Has to come before Put, whose merge sees only the one account it replaces and knows nothing
    // of other users' choices.
    keepChoicesOf(users, found.systems);

    // Taken after the last call to the cloud: this client has no keeper, so if a call renewed the
    // token, the new one exists only here.
    const auto token = client.Token();
    return Accounts.Put(
        world,
        {.UserID = token.UserID,
         .Token = token,
         .Control = signedIn.Control,
         .Systems = found.systems},
        [&](const Account& saved) { return saved.UserID == token.UserID; },
        [&](Account& account, const Account& old) { inherit(account, old, found); });
}

}  // namespace tarnwel::simplisafe
