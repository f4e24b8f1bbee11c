/*
 * Offers the receiver as a card whose form asks for an address and an optional name. A submitted
 * form goes through submit to Link, and the label of the saved receiver comes back as what was
 * found. The card's status counts the saved accounts.
 */
#include "base/plural.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/driver.h"

namespace tarnwel::denon {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    // An error from Link is returned unchanged, and nothing is reported as found.
    TRY(const auto saved, Link(context, world, form.Get("host"), form.Get("name")));
    return cards::StepResult{.Found = {saved.Label() + " (receiver)"}};
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "receiver", "receivers");
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    // The submit callback holds its own copy of the world, since it runs after makeCards has
    // returned.
    return {{
        .ID = "denon",
        .Name = "Denon or Marantz receiver",
        .About = "An AV receiver as a TV in the Home app: on and off, the input, volume and mute. "
                 "Type the receiver's IP address, shown in its Setup menu under Network.",
        .Icon = cards::Icon::Receiver,
        .Local = true,
        .Drivers = {"denon"},
        .Fields = {{.Name = "host", .Label = "IP address"},
                   {.Name = "name", .Label = "Name in the Home app", .Optional = true}},
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count, "Adding one again updates its address."),
    }};
}

}  // namespace tarnwel::denon
