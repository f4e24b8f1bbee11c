#include "internal/drivers/flo/account.h"

#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "platform/net/neighbors.h"

namespace tarnwel::flo {
namespace {

SavedDevice saved(const Info& info, const Location& home) {
    return {.ID = info.ID,
            .Location = info.Location.empty() ? home.ID : info.Location,
            .MAC = net::MAC(info.MAC),
            .Name = OneLine(info.Nickname),
            .Type = info.DeviceType,
            .Model = OneLine(info.DeviceModel),
            .Serial = info.Serial,
            .Firmware = info.Firmware,
            .Temperature = info.Celsius().has_value()};
}

// A device that can't be read has only its id.
std::vector<SavedDevice> readDevices(const Context& context, Client& client,
                                     const std::vector<Location>& homes,
                                     const std::function<void(const std::string&)>& found) {
    std::vector<SavedDevice> devices;
    for (const auto& home : homes) {
        for (const auto& id : home.Devices) {
            const auto info = client.Device(context, id);
            if (info && info->DeviceType.empty()) {
                found(OneLine(Format("skipped {}: the cloud doesn't report its type", id)));
                devices.push_back({.ID = id});
            } else if (!info) {
                found(OneLine(Format("skipped device {}: {}", id, info.error())));
                devices.push_back({.ID = id});
            } else if (const auto kind = KindFor(info->DeviceType); kind == Kind::Unknown) {
                found(OneLine(Format("skipped {} ({}): not a Flo device this helper knows",
                                     info->Nickname, info->DeviceType)));
            } else {
                found(OneLine(Format("{} {}: {}, {}", KindText(kind), info->Nickname,
                                     info->DeviceModel, info->Connected ? "online" : "offline")));
                devices.push_back(saved(*info, home));
            }
        }
    }
    return devices;
}

// An offline device reports few values.
void keepMissingValues(SavedDevice& device, const SavedDevice& known) {
    for (const auto text : {&SavedDevice::MAC, &SavedDevice::Name, &SavedDevice::Model,
                            &SavedDevice::Serial, &SavedDevice::Firmware}) {
        if ((device.*text).empty()) device.*text = known.*text;
    }
    device.Temperature = device.Temperature || known.Temperature;
}

void inherit(Account& fresh, const Account& old) {
    if (fresh.Valve.empty()) fresh.Valve = old.Valve;
    for (auto& device : fresh.Devices) {
        const auto known = std::ranges::find(old.Devices, device.ID, &SavedDevice::ID);
        if (known == old.Devices.end()) continue;
        if (device.Type.empty()) device = *known;
        keepMissingValues(device, *known);
    }
}

void put(std::vector<Account>& list, Account& fresh) {
    const auto same = [&](const Account& old) { return old.Key() == fresh.Key(); };
    for (const auto& old : list) {
        if (same(old)) inherit(fresh, old);
    }
    std::erase_if(fresh.Devices, [](const SavedDevice& device) { return device.Type.empty(); });
    if (std::ranges::none_of(list, same)) list.push_back(fresh);
    std::ranges::replace_if(list, same, fresh);
}

}  // namespace

Result<std::string_view> ValveMode(std::string_view text) {
    if (text.empty()) return valve::Control;
    for (const auto mode : {valve::Control, valve::CloseOnly, valve::ReadOnly}) {
        if (text == mode) return mode;
    }
    return Errorf("flo: valve mode {}: want control, close-only or read-only", Quote(text));
}

void Describe(json::Fields& fields, SavedDevice& device) {
    fields("id", device.ID);
    fields("location_id", device.Location, json::OmitEmpty);
    fields("mac", device.MAC, json::OmitEmpty);
    fields("name", device.Name);
    fields("type", device.Type);
    fields("model", device.Model, json::OmitEmpty);
    fields("serial", device.Serial, json::OmitEmpty);
    fields("firmware", device.Firmware, json::OmitEmpty);
    fields("temperature", device.Temperature, json::OmitEmpty);
}

void Describe(json::Fields& fields, Account& account) {
    fields("email", account.Email);
    fields("password", account.Password);
    fields("session", account.Session);
    fields("valve", account.Valve, json::OmitEmpty);
    fields("devices", account.Devices, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::World& world, std::string_view email,
                     const std::string& password, std::string_view mode,
                     const std::function<void(const std::string&)>& found) {
    TRY(Accounts.Load(world));  // don't sign in if the result can't be saved
    Account account{{.Email = std::string(Trim(email)), .Password = password}, std::string(mode)};
    Client client(world, account);
    if (const auto signedIn = client.Session(context); !signedIn) {
        if (BadLogin(signedIn.error())) return Error("Moen Flo refused the email or password");
        return Wrap("couldn't sign in to Moen Flo", signedIn.error());
    }
    const auto homes = client.Locations(context);
    if (!homes) return Wrap("couldn't list the Moen Flo account's homes", homes.error());
    account.Devices = readDevices(context, client, *homes, found);
    TRY(account.Session, client.Session(context));

    TRY(Accounts.Update(world, [&](std::vector<Account>& list) -> Result<void> {
        put(list, account);
        return {};
    }));
    return account;
}

}  // namespace tarnwel::flo
