#include "internal/drivers/enphase/driver.h"

#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/enphase/device.h"

namespace tarnwel::enphase {
namespace {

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
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry,
                                       {"host", "firmware", "pin", "email", "password", "token"});
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::enphase
