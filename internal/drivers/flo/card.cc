#include <algorithm>

#include "base/text.h"
#include "internal/drivers/flo/account.h"
#include "internal/drivers/flo/driver.h"

namespace tarnwel::flo {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    const auto picked = form.Get("valve");
    const auto mode = ValveMode(picked);
    if (!mode) return Error("pick what the Home app may do to the valve");
    const bool isSaved = !SavedLogin(world, std::string(Trim(form.Get("email")))).Email.empty();

    cards::StepResult result;
    const auto noteSkipped = [&](const std::string& line) {
        if (line.starts_with("skipped ")) result.Note += (result.Note.empty() ? "" : "; ") + line;
    };
    TRY(const auto saved, Link(context, world, form.Get("email"), form.Get("password"),
                               picked.empty() && isSaved ? "" : *mode, noteSkipped));
    for (const auto& device : saved.Devices) {
        const auto product = device.Product();
        result.Found.push_back(
            Format("{} ({})", device.Name.empty() ? product : device.Name, product));
    }
    return result;
}

std::string count(const std::vector<Account>& saved) {
    size_t devices = 0;
    for (const auto& account : saved) devices += account.Devices.size();
    return driver::LinkedText(saved.size(), devices);
}

// Shows the saved mode. If accounts differ, the most careful one.
cards::AddField valveField(const driver::World& world) {
    const auto saved = Accounts.Load(world).value_or(std::vector<Account>());
    std::string chosen(valve::CloseOnly);
    for (const auto mode : {valve::Control, valve::CloseOnly, valve::ReadOnly}) {
        if (std::ranges::count(saved, mode, &Account::Mode) > 0) chosen = mode;
    }
    return {
        .Name = "valve",
        .Label = "What the Home app may do to the shutoff valve",
        .Type = cards::Input::Select,
        .Options = {{"close-only", "Shut the water off (turning it back on stays in the Moen app)"},
                    {"control", "Shut it off and turn it back on"},
                    {"read-only", "Only show it"}},
        .Value = chosen};
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "flo",
        .Name = "Moen Flo",
        .About = "Smart Water Shutoffs and Water Detectors: leaks, water temperature, and the "
                 "shutoff valve in the Home app. Use the email and password of the Moen Flo app.",
        .Icon = cards::Icon::Water,
        .Drivers = {"flo"},
        .Form =
            [world] {
                return std::vector<cards::AddField>{
                    {.Name = "email", .Label = "Email", .Type = cards::Input::Email},
                    {.Name = "password", .Label = "Password", .Type = cards::Input::Password},
                    valveField(world)};
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count, driver::LinkedNote),
    }};
}

}  // namespace tarnwel::flo
