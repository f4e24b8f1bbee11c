#include "internal/drivers/ratgdo/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/ratgdo/device.h"

namespace tarnwel::ratgdo {
namespace {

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
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
        .Linked = linked,
    };
}

}  // namespace tarnwel::ratgdo
