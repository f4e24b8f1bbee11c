/*
 * Describes the card through which a person adds an LG TV, and handles its form. A submitted form
 * becomes an Account, which Link pairs and saves before the card shows the name of what was found.
 * The card's status is drawn from the saved accounts.
 */
#include "base/plural.h"
#include "internal/drivers/lgwebos/account.h"
#include "internal/drivers/lgwebos/driver.h"

namespace tarnwel::lgwebos {
namespace {

// Blocks while the TV's owner is asked, and hands on an error from Link unchanged.
Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    const Account typed{.Name = form.Get("name"), .IP = form.Get("ip"), .MAC = form.Get("mac")};
    TRY(const auto saved, Link(context, world, typed));
    // The name is optional: "Den" gives "Den (Television)", and an empty one gives "LG TV
    // (Television)".
    return cards::StepResult{.Found = {saved.NameOr("LG TV") + " (Television)"}};
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "TV", "TVs") + " added";
}

}  // namespace

// The submit callback keeps its own copy of world, since it runs after this function has returned.
// It ignores the step number and the carried values, as one form does everything.
std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "lgwebos",
        .Name = "LG TV",
        .About = "An LG webOS TV in the Home app: on and off, inputs, volume and the remote. The "
                 "TV asks once to allow the helper.",
        .Icon = cards::Icon::Television,
        .Local = true,
        .Drivers = {"lgwebos"},
        .Address = "ip",
        .Fields =
            {
                {.Name = "name", .Label = "Name", .Optional = true},
                {.Name = "ip",
                 .Label = "The TV's IP address",
                 .Help = "Settings, Network, on the TV"},
                {.Name = "mac",
                 .Label = "The TV's MAC address",
                 .Help = "Settings, Support, TV Information; it turns the TV on"},
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(
            world, count, "Adding the same TV again pairs it again and updates its address."),
    }};
}

}  // namespace tarnwel::lgwebos
