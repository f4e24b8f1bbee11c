#include "internal/drivers/harmony/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/harmony/account.h"
#include "internal/drivers/harmony/device.h"

namespace tarnwel::harmony {
namespace {

cards::Account accountRow(const Account& account) {
    return {.Kind = "Harmony Hub", .Name = account.Label(), .Detail = account.Host};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label() + " (Harmony Hub)"};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "harmony",
        .Brand = "Logitech Harmony",
        .Run = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::harmony
