#include "internal/drivers/samsungtv/account.h"

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/saved_tv.h"
#include "platform/net/neighbors.h"
#include "platform/net/wake.h"

namespace tarnwel::samsungtv {

// A hand-edited address may have another notation.
std::string Account::Key() const {
    auto digits = net::MAC(Trim(MAC));
    std::erase(digits, ':');
    return ID.empty() ? digits : ID;
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID, json::OmitEmpty);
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
    TRY(auto account, Check(typed));
    TRY(const auto list, Accounts.Load(world));
    for (const auto& saved : list) {
        if (net::MAC(Trim(saved.MAC)) != account.MAC) continue;
        account.Credentials.Token = saved.Credentials.Token;
    }
    return driver::tv::Save(world, Accounts, account);
}

Result<std::string> Introduce(const Context& context, const driver::World& world, Account linked) {
    Remote remote(linked.IP, linked.Credentials);
    TRY(linked.Credentials, remote.Knock(context));
    TRY(driver::tv::Save(world, Accounts, linked));
    const auto status = ReadStatus(context, *world.NewClient(WebOptions()), linked.IP);
    return driver::tv::DoubtMAC(linked.MAC, linked.IP, status ? status->MAC : "");
}

}  // namespace tarnwel::samsungtv
