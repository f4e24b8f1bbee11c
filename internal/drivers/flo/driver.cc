#include "internal/drivers/flo/driver.h"

#include <set>

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/flo/device.h"
#include "platform/net/neighbors.h"

namespace tarnwel::flo {
namespace {

Client::Keeper keeperOf(const driver::World& world, const std::string& email) {
    const auto save = [world, email](const Session& session) {
        if (const auto saved = SaveSession(world, email, session); !saved) {
            world.Logf("flo: {}", saved.error());
        }
    };
    return {.Save = save, .Load = [world, email] { return SavedLogin(world, email); }};
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    std::set<std::string> started;
    for (const auto& account : saved) {
        auto& client = running.Devices.Make<Client>(env, account, keeperOf(env, account.Email));
        for (const auto& device : account.Devices) {
            if (device.Kind() == Kind::Unknown) continue;
            if (!started.insert(device.ID).second) {
                env.Logf("flo {} is saved under two accounts; keeping the first", device.Label());
                continue;
            }
            auto& made = running.Devices.Make<Device>(env, client, device, account.Mode());
            TRY(const auto accessory, made.Build(env.IDs));
            driver::Launch(env, running, "flo", "Flo " + device.Label(), {accessory}, made);
        }
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    const auto devices = Plural(account.Devices.size(), "device", "devices");
    return {.Kind = "Moen Flo",
            .Name = account.Email,
            .Detail = Format("{}, valve {}", devices, account.Mode())};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {
        .Ident = account.Email,
        .Label = Format("Moen Flo account {} ({} devices)", account.Email, account.Devices.size())};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        for (const auto& device : account.Devices) {
            ours.Add(net::MAC(device.MAC), {.Brand = "Moen Flo",
                                            .Name = device.Name,
                                            .Model = device.Model,
                                            .Kind = device.Product(),
                                            .Driver = "flo"});
        }
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "flo",
        .Brand = "Moen Flo",
        .Vendor = "Moen",
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, {"session", "password"});
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::flo
