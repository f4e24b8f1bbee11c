/*
 * Connects Rain Bird controllers to the server. For each saved account with zones, start() makes a
 * tunnel, a controller on top of it and a device on top of that, and launches them; a loaded
 * irrigation plan then gets a runner on one of these controllers. Since each object refers to the
 * one before it, `made` and running.Objects keep them beyond the function that makes them. The
 * other functions turn saved accounts into what the server's pages, restart check and device
 * search ask for, and Driver() hands them all over.
 */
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

Controller& makeController(const driver::Env& env, const Account& account, driver::Objects& made) {
    // `known` starts with the saved zones and changes only after a successful save. So after a
    // failure the next InfoRead with the same zones logs and tries again, and after a success it
    // returns at once.
    const auto keepZones = [world = driver::World(env), serial = account.Serial,
                            known = account.Zones](const Info& info) mutable {
        if (info.Zones == known) return;
        world.Logf("rainbird {}: zones are now {}; restart to show them in Home", serial,
                   ZonesText(info.Zones));
        const auto saved =
            UpdateAccount(world, serial, [&](Account& record) { record.Zones = info.Zones; });
        if (saved) {
            known = info.Zones;
        } else {
            world.Logf("rainbird {}: saving the zones: {}", serial, saved.error());
        }
    };
    auto& tunnel = made.Make<Tunnel>(
        env,
        driver::SavedAccess<Access>(env, Accounts, account, &Account::Serial, &Account::Access));
    auto& controller = made.Make<Controller>(tunnel, env.Ctx.Time(),
                                             Info{.Model = {.ID = account.Model},
                                                  .Serial = account.ReportedSerial(),
                                                  .Zones = account.Zones});
    controller.On = {.Logf = env.Logf, .InfoRead = keepZones};
    return controller;
}

void startIrrigation(const driver::Env& env, const Controllers& controllers,
                     driver::Objects& made) {
    std::vector<std::string> serials;
    for (const auto& [serial, controller] : controllers) serials.push_back(serial);
    const auto loaded = irrigation::Load(env.Dir, env.Settings.TimeZone, serials);
    // A plan that can't be loaded stops only the schedule; the valves launched before keep
    // working.
    if (!loaded) return env.Logf("irrigation: {}; not running", loaded.error());
    const auto& plan = *loaded;
    if (!plan) return;
    // at() throws for an unknown serial, so the plan must name one of the serials that Load() was
    // given.
    made.Make<irrigation::Runner>(env.Ctx, *plan, *controllers.at(plan->Serial),
                                  env.NewClient({.Limit = irrigation::ForecastTimeout}), env.Logf);
}

// start() launches under this name and accountRow() refers to it, so both must take it from here.
std::string healthName(const Account& account) {
    return "Rain Bird " + (account.Name.empty() ? account.Serial : account.Name);
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    Controllers controllers;
    for (const auto& account : saved) {
        // Such an account is skipped and the others still start, whereas an error from Device::New
        // ends the whole start.
        if (account.Zones.empty()) {
            env.Logf("rainbird {}: no zones saved; run tarnwel-server rainbird add again",
                     account.Serial);
            continue;
        }
        auto& controller = makeController(env, account, running.Objects);
        controllers[account.Serial] = &controller;
        TRY(auto made, Device::New(env, account, controller));
        const auto& device = running.Objects.Keep(std::move(made));
        driver::Launch(env, running, "rainbird", healthName(account), {device.Accessory()},
                       controller);
    }
    // Needs the complete map, so it comes after the loop.
    startIrrigation(env, controllers, running.Objects);
    return running;
}

cards::Account accountRow(const Account& account) {
    auto detail = account.Access.Address;
    if (const auto zones = account.ShownZones(); !zones.empty()) {
        detail += zones.size() == 1 ? ", zone " : ", zones ";
        detail += JoinTexts(zones, ", ", [](int zone) { return std::to_string(zone); });
    }
    return {.Kind = "Rain Bird",
            .Name = account.Label(),
            .Detail = detail,
            .Health = {healthName(account)}};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.Serial + '/' + account.Access.Address,
            .Label = Format("Rain Bird {} at {}", account.Label(), account.Access.Address)};
}

// With its access blanked, a record stays equal when only the address or password changes. The
// running tunnel gets these through SavedAccess, so no restart is needed.
void forgetAccess(Account& controller) { controller.Access = {}; }

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    // Lists that can't be read count as having no accounts.
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        ours.Have(LowerCase(account.Access.MAC),
                  {.Brand = "Rain Bird", .Name = account.Name, .Driver = "rainbird"});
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
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
        .Files = [] { return std::vector{irrigation::File()}; },
        .FileOf = fileOf,
        .ExtendBridge = shareOptions,
        .Linked = linked,
    };
}

}  // namespace tarnwel::rainbird
