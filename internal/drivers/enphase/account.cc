/*
 * Adds an Enphase gateway from what a person typed. Link asks the gateway for its serial number
 * and firmware, and the firmware decides whether a token must be fetched with the Enlighten
 * sign-in. A trial reading then has to succeed before the account is put in the saved list.
 */
#include "internal/drivers/enphase/account.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"

namespace tarnwel::enphase {
namespace {

constexpr int firstWithTokens = 7;

Result<void> signIn(const Context& context, const driver::World& world, const Typed& typed,
                    Account& account) {
    // An empty pin means that the probe found no HTTPS, without which no sign-in is tried.
    if (account.Pin.empty()) {
        return Errorf("the gateway at {} runs firmware {} but has no HTTPS", account.Host,
                      account.Firmware);
    }
    account.Email = Trim(typed.Email);
    account.Password = typed.Password;
    if (account.Email.empty() || account.Password.empty()) {
        return Errorf("the gateway runs firmware {}, which needs your Enlighten email and password",
                      account.Firmware);
    }
    // The client is made from the account, so email and password must be set before this.
    TRY(account.Token, Client(world, account).FetchToken(context));
    return {};
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("serial", account.Serial);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("firmware", account.Firmware, json::OmitEmpty);
    fields("pin", account.Pin, json::OmitEmpty);
    fields("email", account.Email, json::OmitEmpty);
    fields("password", account.Password, json::OmitEmpty);
    fields("token", account.Token, json::OmitEmpty);
    fields("consumption", account.Consumption, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::World& world, const Typed& typed) {
    Account account;
    account.Name = Trim(typed.Name);
    TRY(account.Host, driver::CheckHost(typed.Host, "type the gateway's IP address"));
    account.Pin = ProbePin(context, account.Host);
    const auto info = Client(world, account).GetInfo(context);
    if (!info) return Error("no Enphase gateway answers at " + account.Host, info.error());
    account.Serial = info->Serial;
    account.Firmware = info->Software;
    if (info->Major() >= firstWithTokens) {
        TRY(signIn(context, world, typed, account));
    } else {
        // Firmware before 7 is used without a pin, even if the probe found one.
        account.Pin.clear();
    }

    Client trial(world, account);
    TRY(const auto reading, trial.Read(context));
    // Taken from the client after the reading, so the token saved is the one it holds then.
    account.Token = trial.Token();
    account.Consumption = reading.Consumption.has_value();
    return Accounts.Put(
        world, account, [&](const Account& old) { return old.Serial == account.Serial; },
        [](Account& fresh, const Account& old) {
            // Adding a gateway again without a name keeps the old name, and consumption once
            // measured stays set even if this reading had none.
            if (fresh.Name.empty()) fresh.Name = old.Name;
            fresh.Consumption = fresh.Consumption || old.Consumption;
        });
}

}  // namespace tarnwel::enphase
