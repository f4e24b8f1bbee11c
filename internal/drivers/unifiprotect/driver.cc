/*
 * Registers the driver and connects its parts to the server. At the start, each saved console that
 * has cameras becomes a Console object, which builds its accessories before Launch gets them. The
 * other functions turn saved accounts into rows, entries and known devices; they work on the
 * account lists and touch no running Console.
 */
#include "internal/drivers/unifiprotect/driver.h"

#include "base/plural.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/unifiprotect/device.h"
#include "platform/net/neighbors.h"

namespace tarnwel::unifiprotect {
namespace {

// Launch gets this name and accountRow gives it for the health, so both must use the same text.
std::string fullName(const Account& account) { return "UniFi Protect " + account.Label(); }

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : OnePerCamera(saved)) {
        // OnePerCamera can take every camera from a console: x:A and z:CA leave x with none, and
        // so with nothing to poll.
        if (account.Cameras.empty()) continue;

        auto& console = running.Objects.Make<Console>(env, account);
        TRY(const auto accessories, console.Build(env.IDs));
        driver::Launch(env, running, "unifiprotect", fullName(account), accessories, console,
                       health::Told::ByDriver);  // the console knows which cameras are there
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "UniFi Protect",
            .Name = account.Label(),
            .Detail = Plural(account.Cameras.size(), "camera", "cameras"),
            .Health = {fullName(account)}};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.Address, .Label = fullName(account)};
}

// The label must be taken before the access is cleared, or a console without a name would lose the
// address it goes by. The cameras stay.
void forgetAccess(Account& console) {
    console.Console = console.Label();  // a console without a name is called by its address
    static_cast<Access&>(console) = {};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    // A list that can't be read counts as empty.
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        ours.HaveAllOf("unifiprotect");
        for (const auto& camera : account.Cameras) {
            ours.Have(net::MAC(camera.Mac), {.Brand = "UniFi Protect",
                                             .Name = camera.Name,
                                             .Model = camera.Model,
                                             .Kind = camera.Kind(),
                                             .Driver = "unifiprotect"});
        }
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "unifiprotect",
        .Brand = "UniFi Protect",
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::unifiprotect
