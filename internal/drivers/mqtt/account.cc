#include "internal/drivers/mqtt/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/net/host_port.h"

namespace tarnwel::mqtt {
namespace {

constexpr std::string_view scheme = "mqtt://";
constexpr std::string_view defaultPort = "1883";

std::string_view withoutBrackets(std::string_view host) {
    if (host.starts_with('[')) host.remove_prefix(1);
    if (host.ends_with(']')) host.remove_suffix(1);
    return host;
}

// Returns "host:port".
Result<std::string> checkHost(std::string_view typed) {
    auto text = Trim(typed);
    if (text.starts_with(scheme)) text = Trim(text.substr(scheme.size()));
    if (text.empty()) return Error("type the broker's IP address");

    const auto [host, port] =
        net::SplitHostPort(text).value_or(net::HostPort{withoutBrackets(text), defaultPort});
    if (!net::ParsePort(port)) return Error(Quote(port) + " isn't a port");
    if (host != Trim(host) || !driver::CheckHost(host, "")) {
        return Error(Quote(text) + " isn't an IP address");
    }
    return net::JoinHostPort(host, port);
}

Result<void> changeAccount(const driver::World& world, std::string_view broker,
                           const std::function<Result<void>(Account&)>& edit) {
    return Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        for (auto& account : saved) {
            if (account.ID == broker || account.Host == broker) return edit(account);
        }
        return Errorf("no broker {}; see mqtt list", Quote(broker));
    });
}

}  // namespace

std::string Account::Label() const { return Name.empty() ? "MQTT broker " + Host : Name; }

std::string Account::DeviceKey(const Thing& thing) const {
    return Format("mqtt:{}:{}", ID, thing.ID);
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("user", account.User, json::OmitEmpty);
    fields("password", account.Password, json::OmitEmpty);
    fields("things", account.Things, json::OmitEmpty);
}

Result<Account> Link(const driver::World& world, Account typed) {
    TRY(typed.Host, checkHost(typed.Host));
    typed.ID = driver::RandomID();
    typed.Name = Trim(typed.Name);
    typed.User = Trim(typed.User);
    return Accounts.Put(
        world, typed, [&](const Account& saved) { return saved.Host == typed.Host; },
        [](Account& account, const Account& saved) {
            account.ID = saved.ID;
            account.Things = saved.Things;
            if (account.Name.empty()) account.Name = saved.Name;
        });
}

Result<Thing> AddThing(const driver::World& world, std::string_view broker, Thing thing) {
    thing.Name = Trim(thing.Name);
    TRY(thing.Check());
    TRY(changeAccount(world, broker, [&](Account& account) -> Result<void> {
        auto& things = account.Things;
        auto place = std::ranges::find_if(things, [&](const Thing& saved) {
            return SameIgnoringCaseUtf8(saved.Name, thing.Name);
        });
        if (place == things.end()) place = things.insert(place, {.ID = driver::RandomID()});
        thing.ID = place->ID;
        *place = thing;
        return {};
    }));
    return thing;
}

Result<void> RemoveThing(const driver::World& world, std::string_view broker,
                         std::string_view nameOrID) {
    return changeAccount(world, broker, [&](Account& account) -> Result<void> {
        const auto removed = std::erase_if(account.Things, [&](const Thing& thing) {
            return SameIgnoringCaseUtf8(thing.Name, nameOrID) || thing.ID == nameOrID;
        });
        if (removed > 0) return {};
        return Errorf("no thing {} on {}", Quote(nameOrID), account.Label());
    });
}

}  // namespace tarnwel::mqtt
