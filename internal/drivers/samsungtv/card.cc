#include "base/plural.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/driver.h"

namespace tarnwel::samsungtv {
namespace {

// The TV stays saved, whatever it answers.
Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    const Account typed{.Name = form.Get("name"), .IP = form.Get("ip"), .MAC = form.Get("mac")};
    TRY(const auto saved, Link(world, typed));
    cards::StepResult result{.Found = {saved.Label()}};
    if (const auto allowed = RemoteOf(world, saved).Knock(context); !allowed) {
        if (Is(allowed.error(), ErrNotAllowed)) return allowed.error();
        result.Note =
            "The TV didn't answer, so it will ask to allow the Tarnwel Helper the first time the "
            "Home app turns it off or changes the volume.";
    }
    return result;
}

std::string count(const std::vector<Account>& saved) { return Plural(saved.size(), "TV", "TVs"); }

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "samsungtv",
        .Name = "Samsung TV",
        .About = "Samsung smart TVs from 2016 on: turn them on and off, change the volume and "
                 "mute, and use the Home app's remote. Turn the TV on before adding it, and choose "
                 "Allow when it asks.",
        .Icon = cards::Icon::Television,
        .Local = true,
        .Drivers = {"samsungtv"},
        .Address = "ip",
        .Fields =
            {
                {.Name = "ip",
                 .Label = "The TV's IP address",
                 .Help = "On the TV: Settings, General, Network, Network Status."},
                {.Name = "mac",
                 .Label = "The TV's MAC address",
                 .Help = "On the TV: Settings, Support, About This TV. Use the one for how it's "
                         "connected (wired or Wi-Fi)."},
                {.Name = "name", .Label = "Name", .Optional = true},
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count, "Adding the same TV again updates it."),
    }};
}

}  // namespace tarnwel::samsungtv
