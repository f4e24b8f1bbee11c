#include "internal/drivers/samsungtv/driver.h"

#include "base/text.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/device.h"
#include "platform/net/neighbors.h"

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
        std::vector<std::string> others;
        for (const auto& other : saved) {
            const auto mac = net::MAC(Trim(other.MAC));
            if (!mac.empty() && mac != account->MAC) others.push_back(mac);
        }
        auto& device = running.Devices.Make<Device>(env.Ctx, env, *account, std::move(others));
        TRY(const auto accessory, device.Build(env.IDs));
        running.Accessories.push_back(accessory);
        auto& health = env.Health.Add("samsungtv", account->Label(), {accessory});
        accessory->Answered();  // a TV that is off is silent, and there all the same
        device.Report = health.Reporter();
        health.Go([&](const Context& context) { device.Run(context); });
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
