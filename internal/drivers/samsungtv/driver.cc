#include "internal/drivers/samsungtv/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/device.h"

namespace tarnwel::samsungtv {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& entry : saved) {
        const auto account = Check(entry);
        if (!account) {
            env.Logf("samsungtv: skipping {}: {}", entry.Label(), account.error());
            continue;
        }
        auto& device = running.Devices.Make<Device>(env.Ctx, env, *account, saved);
        TRY(const auto accessory, device.Build(env.IDs));
        driver::Launch(env, running, "samsungtv", account->Label(), {accessory}, device);
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Samsung TV", .Name = account.Label(), .Detail = account.IP};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.MAC, .Label = account.Label()};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "samsungtv",
        .Brand = "Samsung",
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, {"token", "fingerprint"});
            },
    };
}

}  // namespace tarnwel::samsungtv
