#include "internal/drivers/denon/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/device.h"

namespace tarnwel::denon {
namespace {

cards::Account accountRow(const Account& account) {
    return {.Kind = "Denon or Marantz receiver", .Name = account.Label(), .Detail = account.Host};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label() + " (receiver)"};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        ours.Add(account.MAC, {.Brand = account.BrandOrDenon(),
                               .Name = account.Label(),
                               .Model = account.Model,
                               .Kind = "AV receiver",
                               .Driver = "denon"});
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "denon",
        .Brand = "Denon and Marantz",
        .MACs = {"00:05:cd", "00:06:78", "8c:a9:6f"},
        .Run = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
        .Linked = linked,
    };
}

}  // namespace tarnwel::denon
