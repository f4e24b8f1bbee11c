/*
 * Draws the list of linked accounts with the state of their devices. Accounts reads the accounts
 * and the bridge's status once and hands both to each row, so all rows show the same moment. An
 * account and its drivers are tied only by kind and name, so stateOf goes by position where
 * several accounts share a name.
 */
#include <algorithm>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/ui/pages/controls.h"
#include "internal/ui/pages/pages.h"

namespace tarnwel::ui::pages {
namespace {

using html::Write;
using look::LinkButton;
using look::Style;

// The worst of the account's states, or null if nothing of it runs: it was just added, or has no
// devices yet.
const health::Status* stateOf(const cards::Account& account,
                              const std::vector<cards::Account>& accounts,
                              const BridgeStatus& bridge) {
    std::vector<const health::Status*> states;
    for (const auto& driver : bridge.Drivers) {
        // Only the account's names go through OneLine, so driver.Name has to be in that form
        // already.
        const auto isCalled = [&](const auto& name) { return OneLine(name) == driver.Name; };
        const bool isIts =
            driver.Kind == account.Driver && std::ranges::any_of(account.Health, isCalled);
        if (isIts) states.push_back(&driver);
    }
    // Devices of one name have a state each, in the order of their accounts. New ones come last.
    const auto isNamesake = [&](const cards::Account& other) {
        return other.Driver == account.Driver && other.Health == account.Health;
    };
    // There are no more states than namesakes, so each account gets one at most. With two
    // namesakes and one state, the first account gets it and the second gets null.
    if (std::ssize(states) <= std::ranges::count_if(accounts, isNamesake)) {
        const auto own = std::ranges::find(accounts, account);
        const auto before = std::count_if(accounts.begin(), own, isNamesake);
        return before < std::ssize(states) ? *(states.begin() + before) : nullptr;
    }
    // More states than namesakes: one account with three drivers, for example, shows the worst of
    // them. This needs health::State to be ordered from good to bad.
    const auto worst = std::ranges::max_element(states, {}, &health::Status::State);
    return worst == states.end() ? nullptr : *worst;
}

Markup state(const health::Status* state) {
    return state == nullptr ? Pill("not in Home", look::Tone::Off) : StatePill(state->State);
}

Markup row(const cards::Account& account, const std::vector<cards::Account>& accounts,
           const std::optional<BridgeStatus>& bridge) {
    // Without a bridge status this stays null, and the pill is left out altogether, since "not in
    // Home" would be a guess.
    const auto* const found = bridge ? stateOf(account, accounts, *bridge) : nullptr;
    const auto remove =
        Write(R"(<a class="button quiet" href="{}">Remove<span class="unseen">: {} {}</span></a>)",
              CardPath("remove", "remove", account.Removal), account.Kind, account.Name);
    return Write(
        R"(<li class="server"><div><b>{}</b> {}<small>{}</small>{}</div><div class="row">{}{}</div></li>)",
        account.Kind, account.Name, account.Detail, found == nullptr ? Markup() : Trouble(*found),
        look::When(bridge.has_value(), state(found)), look::When(!account.Removal.empty(), remove));
}

}  // namespace

Markup Accounts(const Config& config) {
    // An unset callback counts as having no accounts.
    const auto accounts = config.Accounts ? config.Accounts() : std::vector<cards::Account>();
    const auto add = LinkButton("Add a device", "/add");
    if (accounts.empty()) {
        return Write(R"(<p class="muted">None yet.</p><div class="row">{}</div>)", add);
    }
    const auto bridge = config.Status().Bridge;
    return Write(
        R"(<ul class="list accounts">{}</ul><div class="row">{}{}</div>)",
        look::Each(accounts,
                   [&](const cards::Account& account) { return row(account, accounts, bridge); }),
        add, LinkButton("Remove devices", "/add/remove", Style::Danger));
}

}  // namespace tarnwel::ui::pages
