#include "internal/drivers/samsungtv/account.h"

#include "base/text.h"
#include "internal/drivers/samsungtv/client.h"

namespace tarnwel::samsungtv {

Result<void> Check(Account& tv) {
    return driver::tv::Check(tv,
                             "192.168.1.40: the TV shows it under Settings, General, Network, "
                             "Network Status",
                             "aa:bb:cc:dd:ee:ff: the TV shows it under Settings, Support, About "
                             "This TV");
}

Result<Account> Link(const driver::World& world, const driver::tv::Account& typed) {
    Account account{typed};
    TRY(Check(account));
    TRY(auto list, Accounts.Load(world));
    const auto saved = driver::tv::Find(list, account);
    if (saved != list.end()) account.Token = saved->Token;
    return driver::tv::Save(world, Accounts, account);
}

Result<std::string> Introduce(const Context& context, const driver::World& world, Account linked) {
    Remote remote(linked);
    TRY(static_cast<Access&>(linked), remote.Knock(context));
    const auto status = ReadStatus(context, *world.NewClient(WebOptions()), linked.IP);
    if (status && !status->MAC.empty()) linked.ShownMACs.push_back(status->MAC);
    TRY(driver::tv::Save(world, Accounts, linked));
    return driver::tv::DoubtMAC(world, Accounts, linked);
}

}  // namespace tarnwel::samsungtv
