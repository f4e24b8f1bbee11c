#include "internal/drivers/broadlink/driver.h"

#include "base/text.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/broadlink/account.h"
#include "internal/drivers/broadlink/device.h"

namespace tarnwel::broadlink {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& config : saved) {
        TRY(auto client, NewClient(env, config));
        auto& device = running.Devices.Make<Device>(env.Ctx.Time(), std::move(client), config,
                                                    env.IDs, env.Logf);
        const auto& accessories = device.Accessories();
        if (accessories.empty()) {
            env.Logf("broadlink: {} has no codes yet; teach one with broadlink learn",
                     config.NameOr(config.MAC));
            continue;
        }
        driver::Launch(env, running, "broadlink", config.Label(), accessories, device);
    }
    return running;
}

cards::Account accountRow(const Config& config) {
    return {.Kind = "Broadlink", .Name = config.NameOr(config.MAC), .Detail = config.IP};
}

driver::SavedEntry savedEntry(const Config& config) {
    return {.Ident = config.MAC, .Label = config.Label()};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "broadlink",
        .Brand = "Broadlink",
        .MACs = {"1c:d1:d7", "24:df:a7", "34:8e:89", "a0:43:b0", "b4:43:0d", "e8:16:56", "e8:70:72",
                 "ec:0b:ae"},
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::broadlink
