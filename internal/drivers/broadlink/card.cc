/*
 * Offers a card whose form saves a blaster from its address and an optional name. makeCards
 * describes the form, submit hands what was entered to Link, and count words the line about the
 * saved list. Nothing here talks to a running device.
 */
#include "base/plural.h"
#include "internal/drivers/broadlink/account.h"
#include "internal/drivers/broadlink/driver.h"

namespace tarnwel::broadlink {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    // nullopt means that the form says nothing about sensors, so adding a saved blaster again
    // leaves that setting as it was.
    TRY(const auto saved, Link(context, world, form.Get("name"), form.Get("ip"), std::nullopt));
    return cards::StepResult{.Found = {saved.NameOr(saved.MAC)}};
}

std::string count(const std::vector<Config>& saved) {
    return Plural(saved.size(), "device", "devices") + " added";
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    // Submit holds a copy of world, because the form arrives after this call has returned.
    return {{
        .ID = "broadlink",
        .Name = "Broadlink",
        .About = "Broadlink RM remotes in the Home app as switches that send the codes you teach "
                 "them, on your home network without the Broadlink cloud. Teach codes with "
                 "tarnwel-server broadlink learn.",
        .Icon = cards::Icon::Remote,
        .Local = true,
        .Drivers = {"broadlink"},
        .Address = "ip",
        .Fields =
            {
                {.Name = "ip",
                 .Label = "The device's IP address",
                 .Help = "Your router's list of devices shows it"},
                {.Name = "name",
                 .Label = "Name",
                 .Help = "The Broadlink app's name otherwise",
                 .Optional = true},
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count,
                                  "Adding a device again updates its address and keeps its codes."),
    }};
}

}  // namespace tarnwel::broadlink
