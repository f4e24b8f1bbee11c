#include "internal/drivers/lgwebos/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/lgwebos/account.h"
#include "internal/drivers/lgwebos/device.h"

namespace tarnwel::lgwebos {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        auto& device = running.Devices.Make<Device>(env.Ctx, env, account);
        TRY(const auto accessory, device.Build(env.IDs));
        driver::Launch(env, running, "lgwebos", "LG " + account.NameOr(account.IP), {accessory},
                       device);
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "LG TV", .Name = account.NameOr(account.ID), .Detail = account.IP};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = "LG TV " + account.NameOr(account.IP)};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "lgwebos",
        .Brand = "LG",
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, {"fingerprint"});
            },
    };
}

}  // namespace tarnwel::lgwebos
