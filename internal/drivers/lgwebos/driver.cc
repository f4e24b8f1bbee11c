#include "internal/drivers/lgwebos/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/lgwebos/account.h"
#include "internal/drivers/lgwebos/device.h"

namespace tarnwel::lgwebos {
namespace {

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
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, {"client_key", "fingerprint"});
            },
    };
}

}  // namespace tarnwel::lgwebos
