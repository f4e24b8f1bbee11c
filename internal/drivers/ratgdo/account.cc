#include "internal/drivers/ratgdo/account.h"

#include <algorithm>
#include <set>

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
    std::set<std::string> addresses;  // two network cards may have seen the same one
    for (const auto& one : net::ARP()) {
        if (one.IP.Is4() && one.MAC == board.MAC) addresses.insert(one.IP.Text());
    }
    return !board.MAC.empty() && board.MAC.ends_with(board.ToldMAC.value_or("")) &&
           driver::NeighborMAC(board.Host) == board.MAC && addresses.size() <= 1;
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

std::string identityOf(const Account& board) {
    return IdentityOf(board.ToldMAC.value_or(""), board.MAC);
}

// The saved record, or a new one.
Account& placeOf(std::vector<Account>& saved, const Account& board) {
    const auto found = identityOf(board);
    const bool tells = !board.ToldMAC.value_or("").empty();
    const auto isSame = [&](const std::string& known) {
        return !known.empty() && !found.empty() && CheckBoard(known, found);
    };
    const auto rank = [&](const Account& old) {
        if (!isSame(identityOf(old)) && !(tells && isSame(old.MAC))) return 0;
        return 1 + (old.Host == board.Host ? 1 : 0) + (old.MAC == board.MAC ? 2 : 0);
    };
    const auto best = std::ranges::max_element(saved, {}, rank);
    if (best != saved.end() && rank(*best) > 0) return *best;

    // New firmware or a new title may tell more, or less. Then a typed name decides, or else the
    // address that the network shows.
    for (auto& old : saved) {
        const bool bothTell = tells && !old.ToldMAC.value_or("").empty();
        if (old.Host != board.Host || bothTell) continue;
        const bool isCalledSame =
            board.Name.empty() ? old.MAC == board.MAC : old.Label() == board.Name;
        if (old.MAC.empty() || board.MAC.empty() || isCalledSame) return old;
    }
    const bool isShared = std::ranges::count(saved, board.MAC, &Account::MAC) > 0;
    return driver::RecordOf(saved, "", isShared ? "" : board.MAC);  // a new one
}

bool isIPv4(std::string_view host) {
    const auto address = net::Address::Parse(host);
    return address && address->Is4();
}

// Refuses a second board that tells the same as a saved one, since its configuration is a copy.
Result<void> checkCopy(const Context& context, const driver::World& world, const Account& board) {
    auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    const auto& same = placeOf(saved, board);
    if (same.Host.empty() || same.Host == board.Host) return {};  // new, or hasn't moved
    // A board has one IPv4 address, but may have names beside it.
    const bool isNamed = !board.Name.empty() && board.Name != same.Label();
    if (!isNamed && (!isIPv4(same.Host) || !isIPv4(board.Host))) return {};
    // The network shows a board for minutes after it has moved, so only an answer counts.
    const Client other(world, same.Host, same.Login);
    if (!other.Confirm(context, same.MAC, same.ToldMAC)) return {};
    return Errorf(
        "this ratgdo can't be told from the one at {}. Give it the title of the current stock "
        "firmware, which ends with the last six digits of its own MAC address",
        same.Host);
}

}  // namespace

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("name", account.Name, json::OmitEmpty);
    fields("mac", account.MAC, json::OmitEmpty);
    fields("told_mac", account.ToldMAC, json::OmitEmpty);
    fields("user", account.Login.User, json::OmitEmpty);
    fields("password", account.Login.Password, json::OmitEmpty);
    fields("digest", account.Login.Digest, json::OmitEmpty);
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
    fresh.ToldMAC = info.ToldMAC();
    if (fresh.MAC.empty()) {
        fresh.MAC = driver::NeighborMAC(fresh.Host);
        TRY(checkCopy(context, world, fresh));
    }
    fresh.Firmware = info.Firmware;
    fresh.Features = info.Features;

    TRY(Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        auto& place = placeOf(saved, fresh);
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
