/*
 * Offers the form with which a person adds a garage door, and handles what they submit. The typed
 * values go to Link, which probes the board and saves it, and the answer names the board by its
 * saved label. The status line counts the accounts in the same list that Link writes to.
 */
#include "base/plural.h"
#include "internal/drivers/ratgdo/account.h"
#include "internal/drivers/ratgdo/driver.h"

namespace tarnwel::ratgdo {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    // Link trims the name and the user but takes the password as typed. Without a password it can
    // fall back on the login saved for this host.
    TRY(const auto saved, Link(context, world, form.Get("host"), form.Get("name"),
                               {std::string(form.Get("user")), std::string(form.Get("password"))}));
    return cards::StepResult{.Found = {saved.Label() + " (garage door)"}};
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "garage door", "garage doors");
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    // Submit holds its own copy of `world`, since it is called after makeCards has returned and a
    // reference might dangle by then.
    return {{
        .ID = "ratgdo",
        .Name = "ratgdo garage door",
        .About = "A ratgdo board with the ESPHome firmware as a garage door in the Home app: open, "
                 "close, stop and obstructions, plus its light, remote lockout and motion sensor "
                 "when it has them. Type the board's IP address. A ratgdo with its own HomeKit "
                 "firmware pairs with the Home app directly instead.",
        .Icon = cards::Icon::Garage,
        .Local = true,
        .Drivers = {"ratgdo"},
        .Fields = {{.Name = "host", .Label = "IP address"},
                   {.Name = "user", .Label = "Web user name, if you set one", .Optional = true},
                   {.Name = "password",
                    .Label = "Web password, if you set one",
                    .Type = cards::Input::Password,
                    .Optional = true},
                   {.Name = "name", .Label = "Name in the Home app", .Optional = true}},
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count, "Adding one again updates its address."),
    }};
}

}  // namespace tarnwel::ratgdo
