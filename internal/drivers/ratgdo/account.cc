#include "internal/drivers/ratgdo/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/net/neighbors.h"

namespace tarnwel::ratgdo {
namespace {

Login savedLogin(const driver::World& world, const std::string& host) {
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        if (account.Host == host) return account.Login;
    }
    return {};
}

// Stores the login that worked in `board`.
Result<BoardInfo> probe(const Context& context, const driver::World& world, Account& board) {
    auto info = Client(world, board.Host, board.Login).Probe(context);
    if (!info && Is(info.error(), ErrPassword) && board.Login.Password.empty()) {
        board.Login = savedLogin(world, board.Host);
        if (!board.Login.Password.empty()) {
            info = Client(world, board.Host, board.Login).Probe(context);
        }
    }
    if (info) return info;
    if (Is(info.error(), ErrPassword)) {
        return Error("the ratgdo wants its web password; type it and try again");
    }
    return Error("no ratgdo garage door answers at " + board.Host);
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("mac", account.MAC, json::OmitEmpty);
    fields("user", account.Login.User, json::OmitEmpty);
    fields("password", account.Login.Password, json::OmitEmpty);
    fields("firmware", account.Firmware, json::OmitEmpty);
    fields("features", account.Features, json::OmitEmpty);
}

Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name, const Login& login) {
    Account fresh{.Name = std::string(Trim(name)),
                  .Login = {std::string(Trim(login.User)), login.Password}};
    TRY(fresh.Host, driver::CheckHost(host, "type the ratgdo's IP address"));
    TRY(const auto info, probe(context, world, fresh));
    fresh.MAC = net::MAC(info.MAC);
    if (fresh.MAC.empty()) fresh.MAC = driver::NeighborMAC(fresh.Host);
    fresh.Firmware = info.Firmware;
    fresh.Features = info.Features;

    TRY(Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        auto& place = driver::RecordOf(saved, fresh.Host, fresh.MAC);
        fresh.ID = place.ID;
        if (fresh.Name.empty()) fresh.Name = place.Name;
        if (fresh.Login.Password.empty()) fresh.Login = place.Login;
        if (fresh.Firmware.empty()) fresh.Firmware = place.Firmware;
        // Features that it doesn't report this time stay, since Home would forget their rooms and
        // automations.
        for (const auto& feature : place.Features) {
            if (std::ranges::count(fresh.Features, feature) == 0) fresh.Features.push_back(feature);
        }
        place = fresh;
        return {};
    }));
    return fresh;
}

}  // namespace tarnwel::ratgdo
