/*
 * Lets a person save an MQTT broker through a form. The card's field names are the keys that the
 * submit step reads, and the step hands the values to Link, which stores them. Things aren't part
 * of the form, so the answer ends with the command that adds them.
 */
#include "base/plural.h"
#include "internal/drivers/mqtt/account.h"
#include "internal/drivers/mqtt/driver.h"

namespace tarnwel::mqtt {
namespace {

using cards::Input;

Result<cards::StepResult> submit(const driver::World& world, const cards::Submitted& form) {
    // The keys must equal the field names in makeCards. The note below needs the record that Link
    // returns, because the typed one has no ID.
    TRY(const auto saved, Link(world, {.Host = form.Get("host"),
                                       .Name = form.Get("name"),
                                       .User = form.Get("user"),
                                       .Password = form.Get("password")}));
    return cards::StepResult{
        .Found = {saved.Label()},
        .Note = "Add its things with: tarnwel-server mqtt add-thing -broker " + saved.ID,
    };
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "broker", "brokers");
}

}  // namespace

// Submit keeps its own copy of `world`, since it runs after this call has returned. It ignores the
// step number and the carried data, because the form has a single step.
std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "mqtt",
        .Name = "MQTT broker",
        .About =
            "Switches, outlets, lights and sensors that talk MQTT (Tasmota, Zigbee2MQTT, ESPHome "
            "and the like), through your own broker. Type the broker's address here, then add each "
            "thing with the tarnwel-server mqtt add-thing command.",
        .Icon = cards::Icon::Network,
        .Local = true,
        .Drivers = {"mqtt"},
        .Fields =
            {
                {.Name = "host", .Label = "Broker address"},
                {.Name = "user", .Label = "User name", .Optional = true},
                {.Name = "password",
                 .Label = "Password",
                 .Type = Input::Password,
                 .Optional = true},
                {.Name = "name", .Label = "Name", .Optional = true},
            },
        .Submit = [world](const Context&, int, const cards::Submitted& form,
                          cards::Carried&) { return submit(world, form); },
        .Status = Accounts.Status(world, count,
                                  "Adding one again at the same address updates its password."),
    }};
}

}  // namespace tarnwel::mqtt
