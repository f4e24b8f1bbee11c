#include "internal/drivers/harmony/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/drivers/harmony/client.h"

namespace tarnwel::harmony {
namespace {

Result<Account> readHub(const Context& context, const driver::World& world,
                        const std::string& host) {
    const Client client(world, host);
    const auto hub = client.Provision(context);
    if (!hub) return Wrap("no Harmony Hub answers at " + host, hub.error());

    Account account{.ID = hub->RemoteID, .Host = host, .Domain = hub->Domain};
    TRY(const auto session, client.Connect(context, *hub, {}));
    TRY(account.Activities, session->Activities(context));
    return account;
}

}  // namespace

size_t Account::ActivityCount() const {
    return static_cast<size_t>(std::ranges::count_if(
        Activities, [](const Activity& activity) { return activity.ID != AllOff; }));
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("domain", account.Domain, json::OmitEmpty);
    fields("name", account.Name, json::OmitEmpty);
    fields("activities", account.Activities, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name) {
    TRY(const auto address, driver::CheckHost(host, "type the hub's IP address"));
    TRY(auto found, readHub(context, world, address));
    found.Name = Trim(name);
    return Accounts.Put(
        world, found, [&](const Account& saved) { return saved.ID == found.ID; },
        [](Account& account, const Account& saved) {
            if (account.Name.empty()) account.Name = saved.Name;
            if (account.Activities.empty()) account.Activities = saved.Activities;
            for (auto& activity : account.Activities) {
                const auto same = std::ranges::find(saved.Activities, activity.ID, &Activity::ID);
                const bool isKnown = same != saved.Activities.end();
                if (activity.Label.empty() && isKnown) activity.Label = same->Label;
            }
        });
}

}  // namespace tarnwel::harmony
