#include "internal/drivers/ratgdo/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/ratgdo/device.h"

namespace tarnwel::ratgdo {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        auto& device = running.Devices.Make<Device>(env, account);
        TRY(const auto accessory, device.Build(env.IDs));
        driver::Launch(env, running, "ratgdo", account.Label(), {accessory}, device);
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "ratgdo garage door", .Name = account.Label(), .Detail = account.Host};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label() + " (garage door)"};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        ours.Add(account.MAC, {.Brand = "ratgdo",
                               .Name = account.Label(),
                               .Model = "ratgdo",
                               .Kind = "Garage door",
                               .Driver = "ratgdo"});
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "ratgdo",
        .Brand = "ratgdo",
        .Services = {"_esphomelib._tcp"},
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
        .Linked = linked,
    };
}

}  // namespace tarnwel::ratgdo
