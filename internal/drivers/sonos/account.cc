/*
 * Turns a typed address into a saved household and keeps a player from being saved twice. Link
 * asks the player at the address who it is, reads the topology from it, and asks the visible
 * members to describe themselves. After these requests it merges the result into the list inside
 * Accounts.Update. An empty firmware marks a player that stayed silent, and Merge then fills the
 * gaps from the saved record.
 */
#include "internal/drivers/sonos/account.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "internal/driver/kit/host.h"
#include "internal/drivers/sonos/client.h"

namespace tarnwel::sonos {
namespace {

// If the player doesn't describe itself, the topology's data is saved.
Player describe(const Context& context, http::Client& web, const Member& member) {
    Player player{.ID = member.ID, .Room = member.Room, .Model = "Sonos", .Host = member.Host};
    const auto said = Client(web, member.Host).Describe(context);
    // With another id, a different player has this address now, and its model and firmware would
    // be wrong here.
    if (!said || said->ID != member.ID) return player;

    player.Model = said->Model;
    player.Firmware = said->Firmware;
    if (!said->Room.empty()) player.Room = said->Room;
    return player;
}

Result<std::vector<Player>> discoverRooms(const Context& context, http::Client& web,
                                          const std::string& host) {
    TRY(const auto groups, Client(web, host).Groups(context));
    std::vector<Player> players;
    for (const auto& group : groups) {
        for (const auto& member : group.Members) {
            // Hidden members aren't rooms of their own, and without an id a player couldn't be
            // found again in the saved list.
            if (member.Hidden || member.ID.empty()) continue;
            players.push_back(describe(context, web, member));
        }
    }
    if (players.empty()) return Error("sonos: no players in the topology");
    return players;
}

// Copies values that the player hasn't reported from the saved one: all but the room, if it was
// silent.
void keepMissingValues(Player& player, const std::vector<Account>& saved) {
    for (const auto& account : saved) {
        const auto same = std::ranges::find(account.Players, player.ID, &Player::ID);
        if (same == account.Players.end()) continue;
        if (player.Room.empty()) player.Room = same->Room;
        if (!player.Firmware.empty() || same->Firmware.empty()) continue;
        player.Model = same->Model;
        player.Firmware = same->Firmware;
    }
}

}  // namespace

std::string Account::Label() const {
    return Players.size() == 1 ? Players[0].Name() : Format("Sonos ({} rooms)", Players.size());
}

bool Account::Lists(const std::string& playerID) const {
    return std::ranges::find(Players, playerID, &Player::ID) != Players.end();
}

void Describe(json::Fields& fields, Player& player) {
    fields("id", player.ID);
    fields("room", player.Room, json::OmitEmpty);
    fields("model", player.Model, json::OmitEmpty);
    fields("firmware", player.Firmware, json::OmitEmpty);
    fields("host", player.Host, json::OmitEmpty);
}

void Describe(json::Fields& fields, Account& account) {
    fields("id", account.ID);
    fields("host", account.Host);
    fields("players", account.Players);
}

Result<Account> Link(const Context& context, const driver::World& world, std::string_view host) {
    TRY(const auto address, driver::CheckHost(host, "type a Sonos speaker's IP address"));
    const auto web = NewWebClient(world);
    const auto asked = Client(*web, address).Describe(context);
    // Passed on unchanged, because the player did answer and the message below would be wrong.
    if (!asked && Is(asked.error(), ErrUPnPOff)) return asked.error();
    if (!asked) return Error("no Sonos speaker answers at " + address, asked.error());

    Account account{.ID = asked->ID, .Host = address};
    TRY(account.Players, discoverRooms(context, *web, address));
    TRY(Accounts.Update(world, [&](std::vector<Account>& saved) -> Result<void> {
        // The merged record may have an older id and more rooms than were found, and Link returns
        // that one.
        account = Merge(saved, account);
        return {};
    }));
    return account;
}

Account Merge(std::vector<Account>& saved, Account found) {
    // Must come first, because the saved players are removed further down.
    for (auto& player : found.Players) keepMissingValues(player, saved);
    const auto isFound = [&](const Player& player) { return found.Lists(player.ID); };
    auto same =
        std::ranges::find_if(saved, [&](const Account& one) { return one.Lists(found.ID); });
    // The asked player decides before the others do. With A{1, 2} and B{3} saved, a find of {2, 3}
    // through player 3 replaces B, although A comes first and has 2. A keeps 1.
    if (same == saved.end()) {
        same = std::ranges::find_if(
            saved, [&](const Account& one) { return std::ranges::any_of(one.Players, isFound); });
    }
    if (same == saved.end()) return saved.emplace_back(std::move(found));

    found.ID = same->ID;
    for (const auto& player : same->Players) {
        if (!isFound(player)) found.Players.push_back(player);
    }
    // By now `found` has the players of `same` too, so this empties `same`, and the assignment
    // must follow it. The last erase makes `same` invalid, hence the return of `found`.
    for (auto& account : saved) std::erase_if(account.Players, isFound);
    *same = found;
    std::erase_if(saved, [](const Account& account) { return account.Players.empty(); });
    return found;
}

std::vector<Account> OnePerPlayer(std::vector<Account> saved) {
    std::set<std::string> seen;
    // Goes backwards so that the last household wins: A{1, 2}, B{2, 3} becomes A{1}, B{2, 3}.
    // Players without an id are dropped, and a household left empty stays in the list.
    for (auto account = saved.rbegin(); account != saved.rend(); ++account) {
        for (const auto& player : std::exchange(account->Players, {})) {
            if (!player.ID.empty() && seen.insert(player.ID).second) {
                account->Players.push_back(player);
            }
        }
    }
    return saved;
}

}  // namespace tarnwel::sonos
