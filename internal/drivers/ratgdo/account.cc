#include "internal/drivers/ratgdo/account.h"

#include <algorithm>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/driver/kit/identity.h"
#include "platform/net/neighbors.h"

namespace tarnwel::ratgdo {
namespace {

Account savedAt(const driver::World& world, const std::string& host) {
    for (const auto& account : Accounts.Load(world).value_or(std::vector<Account>())) {
        if (account.Host == host) return account;
    }
    return {};
}

// Whether the network shows the board's own hardware address. That of a Wi-Fi repeater proves
// nothing: other devices have it, too.
bool isSeen(const Account& board) {
    const auto has = [&](const net::Neighbor& one) { return one.IP.Is4() && one.MAC == board.MAC; };
    return !board.MAC.empty() && driver::NeighborMAC(board.Host) == board.MAC &&
           std::ranges::count_if(net::ARP(), has) <= 1;
}

// Stores the login that worked in `board`.
Result<BoardInfo> probe(const Context& context, const driver::World& world, Account& board) {
    const auto known = savedAt(world, board.Host);
    auto saved = known.Login;
    const auto ask = [&] {
        board.Login.Digest = saved.Digest;
        const Client client(world, board.Host, board.Login);
        auto info = client.Probe(context);
        if (client.AsksForDigest()) board.Login.Digest = true;
        return info;
    };
    auto info = ask();
    if (!info && Is(info.error(), ErrPassword) && board.Login.Password.empty() &&
        !saved.Password.empty()) {
        board.Login = saved;
        info = ask();
    }
    // New firmware may do without Digest. A typed password doesn't prove who answers.
    if (!info && Is(info.error(), ErrInClear) && isSeen(known)) {
        saved.Digest = false;
        info = ask();
    }
    if (info) return info;
    if (Is(info.error(), ErrPassword)) {
        return Error("the ratgdo wants its web password; type it and try again");
    }
    if (Is(info.error(), ErrInClear)) {
        return Errorf(
            "whoever answers at {} wants the ratgdo's password in the clear, which the ratgdo "
            "never did, and the network doesn't show the ratgdo's hardware address there. If it is "
            "the ratgdo, remove it first",
            board.Host);
    }
    return Error("no ratgdo garage door answers at " + board.Host);
}

// The saved record, or a new one.
Account& placeOf(std::vector<Account>& saved, const Account& board, bool byHost) {
    for (auto& old : saved) {
        if (old.Host == board.Host && (byHost || old.MAC == board.MAC)) return old;
    }
    const bool isShared = byHost && std::ranges::count(saved, board.MAC, &Account::MAC) > 0;
    return driver::RecordOf(saved, board.Host, isShared ? "" : board.MAC);
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("mac", account.MAC, json::OmitEmpty);
    fields("user", account.Login.User, json::OmitEmpty);
    fields("password", account.Login.Password, json::OmitEmpty);
    fields("digest", account.Login.Digest, json::OmitEmpty);
    fields("firmware", account.Firmware, json::OmitEmpty);
    fields("features", account.Features, json::OmitEmpty);
}

bool OthersAnswer(const Context& context, const driver::World& world, std::string_view host) {
    const auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    const auto isSaved = [&](const std::string& mac) {
        return std::ranges::count(saved, mac, &Account::MAC) > 0;
    };
    return std::ranges::all_of(saved, [&](const Account& board) {
        if (board.Host == host) return true;
        const Client other(world, board.Host, board.Login);
        return other.Confirm(context, board.MAC, isSaved).has_value();
    });
}

Result<Account> Link(const Context& context, const driver::World& world, std::string_view host,
                     std::string_view name, const Login& login) {
    Account fresh{.Name = std::string(Trim(name)),
                  .Login = {std::string(Trim(login.User)), login.Password}};
    TRY(fresh.Host, driver::CheckHost(host, "type the ratgdo's IP address"));
    TRY(const auto info, probe(context, world, fresh));
    fresh.MAC = net::MAC(info.MAC);
    const bool byHost = fresh.MAC.empty() && OthersAnswer(context, world, fresh.Host);
    if (fresh.MAC.empty()) fresh.MAC = driver::NeighborMAC(fresh.Host);
    fresh.Firmware = info.Firmware;
    fresh.Features = info.Features;

    TRY(Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        auto& place = placeOf(saved, fresh, byHost);
        fresh.ID = place.ID;
        if (fresh.Name.empty()) fresh.Name = place.Name;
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
