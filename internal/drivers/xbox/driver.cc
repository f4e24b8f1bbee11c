#include "internal/drivers/xbox/driver.h"

#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/xbox/account.h"
#include "internal/drivers/xbox/device.h"

namespace tarnwel::xbox {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        // The health entry doesn't mark the accessory unreachable: Home would stop reading it, and
        // only a read can show that the console is back.
        auto& health = env.Health.Add("xbox", account.Label());
        auto& device = running.Devices.Make<Device>(env.Ctx, account, health.Reporter());
        TRY(const auto accessory, device.Build(env.IDs));
        running.Accessories.push_back(accessory);
        health.Go([&](const Context& context) { device.Run(context); });
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Xbox", .Name = account.NameInHome(), .Detail = account.Address};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label()};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "xbox",
        .Brand = "Microsoft Xbox",
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::xbox
