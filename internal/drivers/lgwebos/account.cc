#include "internal/drivers/lgwebos/account.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/saved_tv.h"
#include "platform/net/wake.h"

namespace tarnwel::lgwebos {
namespace {

Result<Account> check(const Account& typed) {
    const auto ip = Trim(typed.IP);
    if (!driver::IsIP(ip)) return Error(Quote(ip) + " isn't an IP address like 192.168.1.20");
    auto id = net::TypedMAC(typed.MAC);
    if (id.empty()) return Error(Quote(typed.MAC) + " isn't a MAC address like a8:23:fe:01:02:03");
    std::erase(id, ':');
    return Account{.ID = id,
                   .Name = std::string(Trim(typed.Name)),
                   .IP = std::string(ip),
                   .MAC = LowerCase(Trim(typed.MAC))};
}

// Returns the key and the certificate of the TV whose owner has accepted us.
Result<Credentials> pair(const Context& context, const std::string& ip) {
    Client client(ip, Credentials());
    auto paired = client.Pair(context);
    client.Close(context);
    if (paired) return paired;
    if (Is(paired.error(), ErrNotAccepted)) {
        return Error("the TV's prompt wasn't accepted; try again and choose Accept on the TV");
    }
    if (Is(paired.error(), ErrPairingRefused)) return paired.error();
    return Wrap(Format("couldn't reach the TV at {} (is it on?)", ip), paired.error());
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("name", account.Name, json::OmitEmpty);
    fields("ip", account.IP);
    fields("mac", account.MAC);
    fields("client_key", account.Credentials.Key, json::OmitEmpty);
    fields("fingerprint", account.Credentials.Fingerprint, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::World& world, const Account& typed) {
    TRY(auto account, check(typed));
    TRY(account.Credentials, pair(context, account.IP));
    return driver::tv::Save(world, Accounts, account);
}

}  // namespace tarnwel::lgwebos
