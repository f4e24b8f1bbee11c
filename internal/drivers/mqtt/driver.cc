#include "internal/drivers/mqtt/driver.h"

#include "base/text.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/mqtt/account.h"
#include "internal/drivers/mqtt/device.h"

namespace tarnwel::mqtt {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        auto& broker = running.Devices.Make<Broker>(env.Ctx.Time(), account, env.IDs, env.Logf);
        const auto accessories = broker.Accessories();
        if (accessories.empty()) continue;  // no reason to connect

        driver::Launch(env, running, "mqtt", account.Label(), accessories, broker,
                       health::Devices::Differ);  // a sensor may be silent
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "MQTT broker",
            .Name = account.Label(),
            .Detail = Format("{}, {} things", account.Host, account.Things.size())};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label()};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "mqtt",
        .Brand = "MQTT",
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::mqtt
