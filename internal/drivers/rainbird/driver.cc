#include "internal/drivers/rainbird/driver.h"

#include <algorithm>

#include "base/join.h"
#include "base/text.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/rainbird/account.h"
#include "internal/drivers/rainbird/device.h"
#include "internal/drivers/rainbird/irrigation/runner.h"

namespace tarnwel::rainbird {
namespace {

using Controllers = std::map<std::string, Controller*>;  // by serial

// Saves what is learned about a running controller. If saving fails, it logs the failure and the
// new values still apply.
class recordKeeper {
public:
    recordKeeper(driver::World world, Account saved)
        : world(std::move(world)), saved(std::move(saved)) {}

    void KeepAccess(const Access& learned) const {
        save("", [&](Account& account) {
            account.Access.Scheme = learned.Scheme;
            account.Access.Pin = learned.Pin;
        });
    }

    // Only the polling thread may call it.
    void KeepZones(const std::vector<int>& zones) {
        if (zones == saved.Zones) return;
        world.Logf("rainbird {}: zones are now {}; restart to show them in Home", saved.Serial,
                   ZonesText(zones));
        if (save("saving the zones: ", [&](Account& account) { account.Zones = zones; })) {
            saved.Zones = zones;
        }
    }

    std::string SavedPin() const {
        const auto all = Accounts.Load(world).value_or(std::vector<Account>());
        const auto now = std::ranges::find(all, saved.Serial, &Account::Serial);
        return now == all.end() ? "" : now->Access.Pin;
    }

    std::string Relocate(const std::string& address) const {
        auto found = saved.MAC.empty() ? "" : IPForMAC(net::ARP(), saved.MAC, address);
        if (!found.empty() && found != address) {
            save("saving its new address: ",
                 [&](Account& account) { account.Access.Address = found; });
        }
        return found;
    }

private:
    bool save(std::string_view what, const std::function<void(Account&)>& change) const {
        const auto done = UpdateAccount(world, saved.Serial, change);
        if (!done) world.Logf("rainbird {}: {}{}", saved.Serial, what, done.error());
        return done.has_value();
    }

    const driver::World world;
    Account saved;
};

Controller& makeController(const driver::Env& env, const Account& account, driver::Devices& made) {
    auto& keeper = made.Make<recordKeeper>(env, account);
    auto& tunnel = made.Make<Tunnel>(
        env, account.Access, [&](const Access& learned) { keeper.KeepAccess(learned); },
        [&] { return keeper.SavedPin(); });
    auto& controller = made.Make<Controller>(tunnel, env.Ctx.Time(),
                                             Info{.Model = {.ID = account.Model},
                                                  .Serial = account.ReportedSerial(),
                                                  .Zones = account.Zones});
    controller.On = {
        .Logf = env.Logf,
        .InfoRead = [&](const Info& info) { keeper.KeepZones(info.Zones); },
        .Relocate = [&](const std::string& address) { return keeper.Relocate(address); },
    };
    return controller;
}

void startIrrigation(const driver::Env& env, const Controllers& controllers,
                     driver::Devices& made) {
    std::vector<std::string> serials;
    for (const auto& [serial, controller] : controllers) serials.push_back(serial);
    const auto loaded = irrigation::Load(env.Dir, env.Settings.TimeZone, serials);
    if (!loaded) return env.Logf("irrigation: {}; not running", loaded.error());
    const auto& plan = *loaded;
    if (!plan) return;
    made.Make<irrigation::Runner>(env.Ctx, *plan, *controllers.at(plan->Serial),
                                  env.NewClient({.Limit = irrigation::ForecastTimeout}), env.Logf);
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    Controllers controllers;
    for (const auto& account : saved) {
        if (account.Zones.empty()) {
            env.Logf("rainbird {}: no zones saved; run tarnwel-server rainbird add again",
                     account.Serial);
            continue;
        }
        auto& controller = makeController(env, account, running.Devices);
        controllers[account.Serial] = &controller;
        TRY(auto made, Device::New(env, account, controller));
        const auto& device = running.Devices.Keep(std::move(made));
        driver::Launch(env, running, "rainbird",
                       "Rain Bird " + (account.Name.empty() ? account.Serial : account.Name),
                       {device.Accessory()}, controller);
    }
    startIrrigation(env, controllers, running.Devices);
    return running;
}

cards::Account accountRow(const Account& account) {
    auto detail = account.Access.Address;
    if (const auto zones = account.ShownZones(); !zones.empty()) {
        detail += zones.size() == 1 ? ", zone " : ", zones ";
        detail += JoinTexts(zones, ", ", [](int zone) { return std::to_string(zone); });
    }
    return {.Kind = "Rain Bird", .Name = account.Label(), .Detail = detail};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.Serial + '/' + account.Access.Address,
            .Label = Format("Rain Bird {} at {}", account.Label(), account.Access.Address)};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& mac : Accounts.Rows(lists, [](const Account& one) { return one.MAC; })) {
        if (!mac.empty()) ours.Bridged.insert(LowerCase(mac));
    }
}

std::string_view fileOf(std::string_view maker, std::string_view) {
    return maker == "Rain Bird" ? irrigation::FileName : "";
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "rainbird",
        .Brand = "Rain Bird",
        .MACs = {"cc:7b:5c"},
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, {"address", "cert_sha256"});
            },
        .Files = [] { return std::vector{irrigation::File()}; },
        .FileOf = fileOf,
        .ExtendBridge = shareOptions,
        .Linked = linked,
    };
}

}  // namespace tarnwel::rainbird
