/*
 * Pairs with a TV at typed addresses and saves it. Link checks the input, fills in the ID, pairs
 * through a client that lives only for this, and saves last, so a failure on the way leaves
 * nothing saved.
 */
#include "internal/drivers/lgwebos/account.h"

#include "base/text.h"
#include "internal/drivers/lgwebos/client.h"

namespace tarnwel::lgwebos {
namespace {

// Returns the access with what the TV has told, once its owner has accepted us.
Result<Access> pair(const Context& context, const Access& typed) {
    Client client(typed);
    auto paired = client.Pair(context);
    // Pair leaves its connection open when it succeeds, so it is closed here on both outcomes.
    client.Close(context);
    if (paired) return paired;
    if (Is(paired.error(), ErrNotAccepted)) {
        return Error("the TV's prompt wasn't accepted; try again and choose Accept on the TV");
    }
    if (Is(paired.error(), ErrPairingRefused)) return paired.error();
    return Wrap(Format("couldn't reach the TV at {} (is it on?)", typed.IP), paired.error());
}

}  // namespace

Result<Account> Link(const Context& context, const driver::World& world,
                     const driver::tv::Account& typed) {
    Account account{typed};
    TRY(driver::tv::Check(account, "192.168.1.20", "a8:23:fe:01:02:03"));
    account.ID = account.Key();
    // " A8:23:FE:01:02:03" is saved as "a8:23:fe:01:02:03".
    account.MAC = LowerCase(Trim(typed.MAC));
    TRY(static_cast<Access&>(account), pair(context, account));
    return driver::tv::Save(world, Accounts, account);
}

}  // namespace tarnwel::lgwebos
