/*
 * Offers the Enphase gateway as a card that a person fills in to add one. makeCards describes the
 * form, and its Submit passes the four typed fields through submit to Link, which returns the
 * saved account; that account's label becomes the step's result. The status line words the number
 * of saved gateways with count.
 */
#include "base/plural.h"
#include "internal/drivers/enphase/account.h"
#include "internal/drivers/enphase/driver.h"

namespace tarnwel::enphase {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    // Typed is filled by position, so this order must match its members; two swapped strings would
    // still compile.
    const Typed typed{form.Get("host"), form.Get("email"), form.Get("password"), form.Get("name")};
    TRY(const auto saved, Link(context, world, typed));
    return cards::StepResult{.Found = {saved.Label() + " (solar gateway)"}};
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "solar gateway", "solar gateways");
}

}  // namespace

// The Submit lambda copies world, because it runs after this call has returned. The step number
// and the carried data stay unused: one form is the whole dialog.
std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "enphase",
        .Name = "Enphase solar",
        .About =
            "Your solar panels in the Home app: how many watts they make and the home uses, as "
            "light sensors, and a contact that's open while they make power. Type the IQ "
            "Gateway's (Envoy's) IP address; newer gateways also need your Enlighten email "
            "and password.",
        .Icon = cards::Icon::Solar,
        .Local = true,
        .Drivers = {"enphase"},
        .Fields = {{.Name = "host", .Label = "IP address"},
                   {.Name = "email",
                    .Label = "Enlighten email",
                    .Type = cards::Input::Email,
                    .Optional = true},
                   {.Name = "password",
                    .Label = "Enlighten password",
                    .Type = cards::Input::Password,
                    .Optional = true},
                   {.Name = "name", .Label = "Name in the Home app", .Optional = true}},
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status =
            Accounts.Status(world, count, "Adding one again updates its address and sign-in."),
    }};
}

}  // namespace tarnwel::enphase
