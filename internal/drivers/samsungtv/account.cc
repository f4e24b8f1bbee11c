#include "internal/drivers/samsungtv/account.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "platform/net/neighbors.h"
#include "platform/net/wake.h"

namespace tarnwel::samsungtv {
namespace {

// A hand-edited address may have another notation.
bool same(const Account& saved, const Account& checked) {
    return net::MAC(Trim(saved.MAC)) == checked.MAC;
}

Result<void> saveCredentials(const driver::World& world, const Account& account,
                             const Credentials& news) {
    return Accounts.Update(world, [&](std::vector<Account>& list) -> Result<void> {
        for (auto& saved : list) {
            if (!same(saved, account)) continue;
            if (!news.Token.empty()) saved.Credentials.Token = news.Token;
            if (!news.Fingerprint.empty()) saved.Credentials.Fingerprint = news.Fingerprint;
        }
        return {};
    });
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("name", account.Name, json::OmitEmpty);
    fields("ip", account.IP);
    fields("mac", account.MAC);
    fields("token", account.Credentials.Token, json::OmitEmpty);
    fields("fingerprint", account.Credentials.Fingerprint, json::OmitEmpty);
}

Result<Account> Check(Account account) {
    account.Name = Trim(account.Name);
    account.IP = Trim(account.IP);
    if (!driver::IsIP(account.IP)) {
        return Error(Quote(account.IP) +
                     " isn't an IP address like 192.168.1.40: the TV shows it under Settings, "
                     "General, Network, Network Status");
    }
    const auto mac = net::TypedMAC(account.MAC);
    if (mac.empty()) {
        return Error(Quote(account.MAC) +
                     " isn't a MAC address like aa:bb:cc:dd:ee:ff: the TV shows it under Settings, "
                     "Support, About This TV");
    }
    account.MAC = mac;
    return account;
}

Result<Account> Link(const driver::World& world, const Account& typed) {
    TRY(const auto checked, Check(typed));
    return Accounts.Put(
        world, checked, [&](const Account& saved) { return same(saved, checked); },
        [](Account& fresh, const Account& saved) {
            fresh.Credentials.Token = saved.Credentials.Token;
            if (fresh.Name.empty()) fresh.Name = saved.Name;
        });
}

Remote RemoteOf(const driver::World& world, const Account& account) {
    const auto save = [world, account](const Credentials& news) {
        if (const auto saved = saveCredentials(world, account, news); !saved) {
            world.Logf("samsungtv {}: can't save the TV's token: {}", account.Label(),
                       saved.error());
        }
    };
    const auto load = [world, account]() -> std::optional<Credentials> {
        for (const auto& saved : Accounts.Load(world).value_or(std::vector<Account>())) {
            if (same(saved, account)) return saved.Credentials;
        }
        return std::nullopt;
    };
    return {account.IP, account.Credentials, save, load};
}

}  // namespace tarnwel::samsungtv
