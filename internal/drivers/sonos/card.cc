/*
 * Offers the form that takes one speaker's address, hands it to Link, and shows the number of
 * saved rooms as the card's status.
 */
#include "base/plural.h"
#include "internal/drivers/sonos/account.h"
#include "internal/drivers/sonos/driver.h"

namespace tarnwel::sonos {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    TRY(const auto saved, Link(context, world, form.Get("host")));
    cards::StepResult result;
    // Lists the whole saved household, so rooms known from before appear again, even if they
    // didn't answer this time.
    for (const auto& player : saved.Players) result.Found.push_back(player.Name() + " (Sonos)");
    return result;
}

// Counts rooms across households. With none, the text is empty instead of "0 rooms".
std::string count(const std::vector<Account>& saved) {
    size_t rooms = 0;
    for (const auto& account : saved) rooms += account.Players.size();
    return rooms == 0 ? "" : Plural(rooms, "room", "rooms");
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    // The submit function holds its own copy of `world`, because it is called after makeCards has
    // returned.
    return {{
        .ID = "sonos",
        .Name = "Sonos",
        .About = "Each Sonos room in the Home app: a switch that plays and pauses, and a light for "
                 "its volume and mute. Type any one speaker's IP address, shown in the Sonos app "
                 "under Settings, System, About My System.",
        .Icon = cards::Icon::Speaker,
        .Local = true,
        .Drivers = {"sonos"},
        .Fields = {{.Name = "host", .Label = "IP address"}},
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count, "Adding one again finds new rooms and addresses."),
    }};
}

}  // namespace tarnwel::sonos
