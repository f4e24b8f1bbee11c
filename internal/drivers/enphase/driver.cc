#include "internal/drivers/enphase/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/enphase/device.h"

namespace tarnwel::enphase {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        auto& device = running.Devices.Make<Device>(env, account);
        TRY(const auto accessory, device.Build(env.IDs));
        driver::Launch(env, running, "enphase", account.Label(), {accessory}, device);
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Enphase gateway",
            .Name = account.Label(),
            .Detail = account.Email.empty() ? account.Host : account.Email};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.Serial, .Label = account.Label() + " (solar gateway)"};
}

// No hardware address is saved, so one saved gateway covers all that are found.
void linked(const accounts::Lists& lists, discover::Ours& ours) {
    if (lists.Holds(Accounts.Key)) ours.Covered.insert("enphase");
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "enphase",
        .Brand = "Enphase",
        .MACs = {"00:1d:c0"},
        .Services = {"_enphase-envoy._tcp"},
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, {"token"});
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::enphase
