/*
 * Decides which saved record belongs to a camera, and reads and changes the list through
 * `Accounts`. Put and Kept recognise a camera with Account::Same, which can match it even if it
 * was set up in another way. Amend goes by DeviceKey, which Put carries over from the old record.
 * Describe names what is stored of a record, and Amend compares that stored form to tell whether
 * an edit changed anything.
 */
#include "internal/drivers/reolink/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/drivers/reolink/protocol/device.h"

namespace tarnwel::reolink {
namespace {

constexpr auto npos = std::string::npos;
constexpr ErrorKind errUnchanged{"unchanged"};  // avoids a needless write to the disk

}  // namespace

std::string Account::Label() const { return Name.empty() ? "Reolink" : Name; }

// A kept key wins. Otherwise the UID goes before the serial number, so a record that gains a UID
// would get a new key if Put didn't fill in `Key`.
std::string Account::DeviceKey() const {
    if (!Key.empty()) return Key;
    return "reolink:" + (UID.empty() ? Serial : UID);
}

net::Address Access::Addr() const { return net::Address::Parse(Address).value_or(net::Address()); }

bool Account::Same(const Account& other) const {
    if (!UID.empty() && !other.UID.empty()) return SameIgnoringCase(UID, other.UID);
    const auto mine = protocol::OwnSerial(Serial);
    const auto others = protocol::OwnSerial(other.Serial);
    // One known serial number is enough to decide: if the other is empty, the cameras differ, and
    // the addresses aren't tried.
    if (!mine.empty() || !others.empty()) return mine == others;
    // Neither camera tells one. An older version didn't save the hardware address either.
    const auto hasMAC = [](const Account& camera) { return camera.Serial.find(':') != npos; };
    if (hasMAC(*this) && hasMAC(other)) return Serial == other.Serial;
    // The address counts only if neither camera has a UID, and two empty addresses don't match.
    return !HasBattery() && !other.HasBattery() && !Access.Address.empty() &&
           Access.Address == other.Access.Address;
}

void Describe(json::Fields& fields, Account& account) {
    fields("uid", account.UID, json::OmitEmpty);
    fields("serial", account.Serial, json::OmitEmpty);
    fields("key", account.Key, json::OmitEmpty);
    fields("address", account.Access.Address);
    fields("name", account.Name, json::OmitEmpty);
    fields("model", account.Model, json::OmitEmpty);
    fields("password", account.Access.Password);
    fields("stream", account.Stream, json::OmitEmpty);
    fields("hook", account.Hook, json::OmitEmpty);
    fields("mail", account.Mail, json::OmitEmpty);
    fields("keep_awake", account.KeepAwake, json::OmitEmpty);
    fields("on_mains", account.OnMains, json::OmitEmpty);
    fields("secure_video", account.SecureVideo, json::OmitEmpty);
    fields("main_width", account.MainWidth, json::OmitEmpty);
    fields("main_height", account.MainHeight, json::OmitEmpty);
    fields("main_fps", account.MainFPS, json::OmitEmpty);
    fields("views", account.Views, json::OmitEmpty);
}

Result<Account> Put(const driver::World& world, const Account& camera) {
    const auto inherit = [](Account& account, const Account& saved) {
        // Say `reolink:S1` was saved and the camera now comes with the UID U1. Its key would be
        // `reolink:U1`, so `Key` becomes `reolink:S1`, which DeviceKey returns from then on.
        if (account.DeviceKey() != saved.DeviceKey()) account.Key = saved.DeviceKey();
        account.SecureVideo = saved.SecureVideo;
        account.MainWidth = saved.MainWidth;
        account.MainHeight = saved.MainHeight;
        account.MainFPS = saved.MainFPS;
        account.Views = saved.Views;
    };
    TRY(auto record, Accounts.Put(world, camera, std::bind_front(&Account::Same, camera), inherit));
    // Reached only after a successful save, because TRY returns an error first.
    world.Shared.Of<SetUpCount>()->Value++;
    return record;
}

Account Kept(const driver::World& world, const Account& camera) {
    const auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    const auto found = std::ranges::find_if(saved, std::bind_front(&Account::Same, camera));
    return found == saved.end() ? Account() : *found;
}

Result<Account> Find(const std::vector<Account>& saved, std::string_view typed) {
    std::vector<const Account*> named;
    for (const auto& account : saved) {
        if (SameIgnoringCase(account.UID, typed) || account.Serial == typed) return account;
        // Names are only collected, since a later record may still match by UID or serial number,
        // which takes precedence.
        if (SameIgnoringCaseUtf8(account.Name, typed)) named.push_back(&account);
    }
    if (named.empty()) {
        return Errorf("no Reolink camera {} in accounts.json", Quote(typed));
    }
    if (named.size() > 1) {
        return Errorf("{} cameras are called {}: give the UID or serial number of one",
                      named.size(), Quote(typed));
    }
    return *named.front();
}

Result<bool> Amend(const driver::World& world, const Account& camera,
                   const std::function<void(Account&)>& edit) {
    const auto updated = Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        const auto found = std::ranges::find(saved, camera.DeviceKey(), &Account::DeviceKey);
        if (found == saved.end()) return errUnchanged;
        // Taken before the edit, which changes the record in place.
        const auto before = json::Encode(*found);
        edit(*found);
        if (json::Encode(*found) == before) return errUnchanged;
        return {};
    });
    // A missing record and an edit without effect aren't failures to the caller: both give false.
    if (!updated && !Is(updated.error(), errUnchanged)) return updated.error();
    return updated.has_value();
}

}  // namespace tarnwel::reolink
