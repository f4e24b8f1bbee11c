/*
 * Lists the saved devices and accounts of the drivers, offers them as ticks on a card and removes
 * the ticked ones from the accounts file. An ID made of driver, place and digest ties page and
 * file together: the form sends it out, and drop computes it again from the current lists and
 * refuses if a ticked one is gone. Check and removal run in one File.Change callback, on the same
 * lists. AccountsOf puts the same IDs on the account cards, while SavedDevices hashes all saved
 * records to show whether any changed.
 */
#include <algorithm>
#include <iterator>
#include <set>

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "internal/bridgerun/offers.h"
#include "platform/crypto/hash.h"

namespace tarnwel::bridgerun {
namespace {

// The ID keeps 8 of the 32 bytes of the SHA-256 digest, written as 16 hex digits. Driver and place
// stand beside it in plain text, so the digest only has to tell apart records at the same place.
constexpr size_t digestOctets = 8;

struct savedAccount {
    // Changes when the record moves or another takes its place, so that an outdated page never
    // removes the wrong one.
    std::string ID;
    std::string Label;
    // Borrowed from the driver's row, so the table must outlive this.
    std::string_view Driver;
    // Counts within one driver, not over the whole list, as lists.Drop expects it.
    size_t Index = 0;
};

std::vector<savedAccount> savedAccountsOf(const driver::Driver& row, const accounts::Lists& lists) {
    std::vector<savedAccount> rows;
    if (row.Saved == nullptr) return rows;
    for (const auto& entry : row.Saved(lists)) {
        const size_t index = rows.size();
        const auto digest = crypto::Sha256(AsBytes(Format("{}/{}", row.Name, entry.Ident)));
        // The third record of a driver "x" gets "x:2:" and 16 hex digits. If the second is
        // removed, the third moves to place 1 and its old ID no longer matches.
        const auto id =
            Format("{}:{}:{}", row.Name, index, Hex(ByteView(digest).first(digestOctets)));
        rows.push_back({id, entry.Label, row.Name, index});
    }
    return rows;
}

std::vector<savedAccount> savedAccounts(const driver::Table& table, const accounts::Lists& lists) {
    std::vector<savedAccount> rows;
    // Within a driver the places ascend; drop relies on that when it walks the list backwards.
    for (const auto* row : table.In(table.Orders.Removal)) {
        std::ranges::move(savedAccountsOf(*row, lists), std::back_inserter(rows));
    }
    return rows;
}

std::vector<cards::AddField> form(const driver::Table& table, const driver::World& world) {
    cards::AddField choice{
        .Name = "remove", .Label = "Devices and accounts", .Type = cards::Input::Checks};
    // An unreadable file gives a form without choices instead of an error.
    for (const auto& row : savedAccounts(table, world.File.Load().value_or(accounts::Lists()))) {
        choice.Options.push_back({row.ID, row.Label});
    }
    return {std::move(choice),
            {.Name = "confirm",
             .Label = "Confirm",
             .Type = cards::Input::Checks,
             .Options = {{"yes", "Remove the ticked ones from the helper and from Home"}}}};
}

// Returns the labels of the removed records.
Result<std::vector<std::string>> drop(const driver::Table& table, accounts::Lists& lists,
                                      const std::set<std::string>& ticked) {
    auto chosen = savedAccounts(table, lists);
    std::erase_if(chosen, [&](const savedAccount& row) { return !ticked.contains(row.ID); });
    // With two IDs ticked and one record moved since, one row is left against two ticks, and drop
    // stops before it changes the lists.
    if (chosen.size() != ticked.size()) {
        return Error(
            "the list changed since the page was opened, so nothing was removed; start again");
    }
    std::vector<std::string> labels(chosen.size());
    for (size_t i = chosen.size(); i-- > 0;) {  // from the end: the other places stay valid
        lists.Drop(chosen[i].Driver, chosen[i].Index);
        // Stored by place, so the labels keep the list's order although the records go last to
        // first.
        labels[i] = chosen[i].Label;
    }
    return labels;
}

Result<cards::StepResult> submit(const driver::Table& table, const driver::World& world,
                                 const cards::Submitted& form) {
    const auto ticked = form.All("remove");
    if (ticked.empty()) return Error("tick at least one device to remove");
    if (form.Get("confirm") != "yes") return Error("tick the box to confirm, then try again");

    std::vector<std::string> removed;
    const auto changed = world.File.Change([&](accounts::Lists& lists) -> Result<void> {
        // The set counts an ID that was sent twice only once; otherwise the size check in drop
        // would fail.
        TRY(removed, drop(table, lists, {ticked.begin(), ticked.end()}));
        return {};
    });
    if (!changed) {
        const auto& why = changed.error();
        // The two file errors get a wording for the page. Others, such as that of drop for an
        // outdated page, pass through as they are.
        if (Is(why, accounts::ErrUnreadable)) return Error("couldn't read the saved devices", why);
        if (Is(why, accounts::ErrUnsaved)) return Error("couldn't save the change", why);
        return why;
    }
    return cards::StepResult{
        .Found = removed,
        .Note =
            "They leave the Home app when the helper restarts. Adding a camera or account again "
            "later brings back the same accessory.",
        .Headline = Format("Removed {}.", Plural(removed.size(), "device", "devices")),
        .Restart = true,
    };
}

}  // namespace

std::vector<cards::Account> AccountsOf(const driver::Driver& row, const accounts::Lists& lists) {
    if (row.Accounts == nullptr) return {};
    auto accounts = row.Accounts(lists);
    const auto saved = savedAccountsOf(row, lists);
    for (size_t i = 0; i < accounts.size(); i++) {
        accounts[i].Driver = row.Name;
        if (accounts[i].Health.empty()) accounts[i].Health = {accounts[i].Name};
        // Accounts and Saved are matched by place, so a driver must return both in the same order.
        // An account beyond the end of Saved gets no removal ID.
        if (i < saved.size()) accounts[i].Removal = saved[i].ID;
    }
    return accounts;
}

cards::Integration RemovalCard(const driver::Table& drivers, const driver::World& world) {
    return {
        .ID = "remove",
        .Name = "Remove devices",
        .About =
            "Choose devices to take off the helper and out of the Home app: virtual devices, "
            "cameras, sprinklers or makers' accounts. Automations that use them stop working.",
        .Kind = cards::Flow::Setup,
        .Action = "Remove",
        .Card = "Remove devices",
        .Icon = cards::Icon::Remove,
        .Removes = true,
        .Local = true,
        .Shown =
            [&drivers, world] {
                const auto lists = world.File.Load();
                // The card is hidden only when the file could be read and holds nothing to remove.
                return !lists || !savedAccounts(drivers, *lists).empty();
            },
        .Form = [&drivers, world] { return form(drivers, world); },
        .Submit = [&drivers, world](const Context&, int, const cards::Submitted& form,
                                    cards::Carried&) { return submit(drivers, world, form); },
    };
}

Result<std::string> SavedDevices(const driver::Table& drivers, const driver::World& world) {
    TRY(const auto lists, world.File.Load());
    std::multiset<std::string> records;  // sorted: their order in the file doesn't matter
    for (const auto& row : drivers.Drivers) {
        if (row.Saved == nullptr) continue;
        for (const auto& entry : row.Saved(lists)) {
            // Record, not the Ident behind the IDs, so that an edit within a record shows too. The
            // driver's name keeps equal records of two drivers apart, and a multiset lets a second
            // identical record change the hash.
            records.insert(Format("{} {}", row.Name, entry.Record));
        }
    }
    return Hex(crypto::Sha256(AsBytes(JoinTexts(records, "\n"))));
}

}  // namespace tarnwel::bridgerun
