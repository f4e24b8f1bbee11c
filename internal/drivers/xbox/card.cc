/*
 * Builds the card through which a person adds a console, and handles its form. makeCards describes
 * the fields, and their names are the keys by which submit gets the values. submit passes them to
 * Link, whose checks decide whether anything is saved; a failure there becomes the result of the
 * step.
 */
#include "base/text.h"
#include "internal/drivers/xbox/account.h"
#include "internal/drivers/xbox/driver.h"

namespace tarnwel::xbox {
namespace {

// Answers with the saved record and not the typed one: a console added again without a name shows
// the name it had.
Result<cards::StepResult> submit(const driver::World& world, const cards::Submitted& form) {
    const Account typed{
        .ID = form.Get("liveid"), .Name = form.Get("name"), .Address = form.Get("address")};
    TRY(const auto saved, Link(world, typed));
    return cards::StepResult{.Found = {saved.NameInHome() + " (Xbox)"}};
}

std::string count(const std::vector<Account>& saved) { return Format("{} consoles", saved.size()); }

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    // Submit captures `world` by value, because it is called after this function has returned and
    // its reference parameter is gone.
    return {{
        .ID = "xbox",
        .Name = "Microsoft Xbox",
        .About = "Xbox One and Xbox Series consoles: turn one on from the Home app and see whether "
                 "it's on. The console needs Sleep (instant-on) as its power mode, and turning it "
                 "off stays on the console or its controller.",
        .Icon = cards::Icon::GameConsole,
        .Local = true,
        .Drivers = {"xbox"},
        .Address = "address",
        .Fields =
            {
                {.Name = "address",
                 .Label = "The console's address",
                 .Help = "On the console: Settings, General, Network settings, Advanced settings, "
                         "IP address."},
                {.Name = "liveid",
                 .Label = "Xbox Live device ID",
                 .Help = "On the console: Settings, System, Console info. 16 letters and digits."},
                {.Name = "name", .Label = "Name in Home", .Optional = true},
            },
        .Submit = [world](const Context&, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(world, form); },
        .Status = Accounts.Status(world, count, "Add another console here."),
    }};
}

}  // namespace tarnwel::xbox
