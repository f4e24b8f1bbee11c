/*
 * Offers the form for adding a console and shows what is linked already. Submitting it calls
 * submit, which has Link do the work and turns the cameras of the saved account into lines of
 * label and kind; an error from Link goes back unchanged. The status text comes from count.
 */
#include "base/text.h"
#include "internal/drivers/unifiprotect/account.h"
#include "internal/drivers/unifiprotect/driver.h"

namespace tarnwel::unifiprotect {
namespace {

Result<cards::StepResult> submit(const Context& context, const driver::World& world,
                                 const cards::Submitted& form) {
    TRY(const auto saved,
        Link(context, world, {form.Get("address"), form.Get("username"), form.Get("password")}));
    cards::StepResult result;
    for (const auto& camera : saved.Cameras) {
        result.Found.push_back(Format("{} ({})", camera.Label(), camera.Kind()));
    }
    return result;
}

// Consoles with 2 and 3 cameras give LinkedText(2, 5). A camera that is saved under both counts
// twice.
std::string count(const std::vector<Account>& saved) {
    size_t cameras = 0;
    for (const auto& account : saved) cameras += account.Cameras.size();
    return driver::LinkedText(saved.size(), cameras);
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    // Submit runs after this function has returned, so it holds its own copy of world. The field
    // names must match those that submit reads from the form.
    return {{
        .ID = "unifiprotect",
        .Name = "UniFi Protect",
        .About = "Cameras and doorbells on a UniFi OS console: motion and doorbell rings in the "
                 "Home app, no video. Use a local user made on the console, not a Ubiquiti cloud "
                 "account.",
        .Icon = cards::Icon::Camera,
        .Drivers = {"unifiprotect"},
        .Address = "address",
        .Fields = {{.Name = "address",
                    .Label = "Console address",
                    .Help = "The console's address on your network, such as 192.168.1.1"},
                   {.Name = "username", .Label = "Username"},
                   {.Name = "password", .Label = "Password", .Type = cards::Input::Password}},
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(context, world, form); },
        .Status = Accounts.Status(world, count, driver::LinkedNote),
    }};
}

}  // namespace tarnwel::unifiprotect
