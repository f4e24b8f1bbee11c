#include "base/plural.h"
#include "base/text.h"
#include "internal/drivers/harmony/account.h"
#include "internal/drivers/harmony/driver.h"

namespace tarnwel::harmony {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    TRY(const auto saved, Link(context, world, form.Get("host"), form.Get("name")));
    return cards::StepResult{
        .Found = {Format("{} ({} activities)", saved.Label(), saved.ActivityCount())}};
}

std::string count(const std::vector<Account>& saved) { return Plural(saved.size(), "hub", "hubs"); }

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "harmony",
        .Name = "Logitech Harmony Hub",
        .About = "Each Harmony activity as a switch in the Home app. Turning one on starts it, "
                 "turning it off turns everything off. Type the hub's IP address, shown in the "
                 "Harmony app under Settings, Harmony Setup, Add & Edit Devices & Activities, Hub, "
                 "Network Settings.",
        .Icon = cards::Icon::Remote,
        .Local = true,
        .Drivers = {"harmony"},
        .Fields =
            {
                {.Name = "host", .Label = "IP address"},
                {.Name = "name", .Label = "Name in the Home app", .Optional = true},
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count,
                                  "Adding it again reads its activities and address again."),
    }};
}

}  // namespace tarnwel::harmony
