#include "internal/drivers/rainbird/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"

namespace tarnwel::rainbird {
namespace {

constexpr std::string_view noSerial = "0000000000000000";

// A controller without a serial number reports zeros. Its hardware address identifies it, or else
// the network address.
std::string identity(const Account& account) {
    if (account.Serial != noSerial) return account.Serial;
    const auto& to = account.Access;
    return Format("{}-{}", noSerial, to.MAC.empty() ? to.Address : to.MAC);
}

}  // namespace

// Older records of a controller without a serial number contain only the zeros.
bool Account::IsSame(const Account& other) const { return identity(*this) == identity(other); }

bool Account::HasZone(int64_t zone) const { return std::ranges::find(Zones, zone) != Zones.end(); }

std::vector<int> Account::ShownZones() const {
    auto shown = Zones;
    std::erase_if(shown,
                  [&](int zone) { return !Show.empty() && std::ranges::count(Show, zone) == 0; });
    return shown;
}

void Describe(json::Fields& fields, Account& account) {
    fields("serial", account.Serial);
    fields("address", account.Access.Address);
    fields("mac", account.Access.MAC, json::OmitEmpty);
    fields("password", account.Access.Password);
    fields("cert_sha256", account.Access.Pin, json::OmitEmpty);
    fields("scheme", account.Access.Scheme, json::OmitEmpty);
    fields("name", account.Name, json::OmitEmpty);
    fields("model", account.Model, json::OmitEmpty);
    fields("zones", account.Zones, json::OmitEmpty);
    fields("show_zones", account.Show, json::OmitEmpty);
}

Account AccountOf(const Info& info, const Access& access) {
    Account account{
        .Serial = info.Serial, .Access = access, .Model = info.Model.ID, .Zones = info.Zones};
    account.Access.MAC = driver::NeighborMAC(access.Address);
    account.Serial = identity(account);
    return account;
}

Result<Account> Add(const driver::World& world, Account account) {
    for (const int zone : account.Show) {
        if (account.HasZone(zone)) continue;
        return Errorf("-zones: the controller has no zone {}; it has {}", zone,
                      ZonesText(account.Zones));
    }
    const bool showsAll = !account.Show.empty() && account.Show.size() == account.Zones.size();
    if (showsAll) account.Show.clear();
    return Accounts.Put(
        world, account, [&](const Account& saved) { return saved.IsSame(account); },
        [&](Account& record, const Account& saved) {
            record.Serial = saved.Serial;
            if (record.Name.empty()) record.Name = saved.Name;
            if (record.Zones.empty()) record.Zones = saved.Zones;
            if (record.Show.empty() && !showsAll) record.Show = saved.Show;
        });
}

Result<void> UpdateAccount(const driver::World& world, const std::string& serial,
                           const std::function<void(Account&)>& change) {
    return Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        const auto account = std::ranges::find(saved, serial, &Account::Serial);
        if (account == saved.end()) return Error("no Rain Bird " + serial + " in accounts.json");
        change(*account);
        return {};
    });
}

}  // namespace tarnwel::rainbird
