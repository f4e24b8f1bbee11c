/*
 * Describes the receiver driver to the rest of the helper as one table of callbacks. A receiver is
 * saved in two ways, by the add command and by the card's form; both hand host and name to Link,
 * which returns the saved account or an error. The rows, saved entries, known devices and started
 * devices all come from the same Accounts list. Nothing here keeps state between calls.
 */
#include "internal/drivers/denon/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/device.h"

namespace tarnwel::denon {
namespace {

using driver::Call;
using driver::World;

// Only the command has this limit. The card passes on the context it was given.
constexpr Duration addTimeout = std::chrono::seconds(20);

Result<void> add(const Call& call, const World& world, std::string_view host,
                 std::string_view name) {
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host, name));
    call.Say(Format("saved {} at {}; restart the helper to bring it into Home", saved.Label(),
                    saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}", account.Label(), account.Host, account.DeviceKey()));
}

// The options point at host and name, and the add verb reads them by reference once Run has parsed
// the call. So both strings must live until Run returns.
Result<void> runCommand(const Call& call) {
    std::string host;
    std::string name;
    const driver::Command command{
        .Name = "denon",
        .Options = {{"host", &host, "with add: the receiver's IP address"},
                    {"name", &name, "with add: its name in Home (default: brand and model)"}},
        .Verbs = {{"add", [&](const World& world) { return add(call, world, host, name); }},
                  driver::ListVerb(call, Accounts, show)},
        .NoVerb = "denon add or denon list",
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "receiver", "receivers");
}

// The form comes in after this function has returned, so Submit holds its own copy of world.
std::vector<cards::Integration> makeCards(const World& world) {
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
                          cards::Carried&) -> Result<cards::StepResult> {
            TRY(const auto saved, Link(context, world, form.Get("host"), form.Get("name")));
            return cards::StepResult{.Found = {saved.Label() + " (receiver)"}};
        },
        .Status = Accounts.Status(world, count, "Adding one again updates its address."),
    }};
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Denon or Marantz receiver", .Name = account.Label(), .Detail = account.Host};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label() + " (receiver)"};
}

// A list that can't be read counts as empty, and then none of its receivers is announced. The MAC
// is empty for a receiver that never told it.
void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        ours.Have(account.MAC, {.Brand = account.BrandOrDenon(),
                                .Name = account.Label(),
                                .Model = account.Model,
                                .Kind = "AV receiver",
                                .Driver = "denon"});
    }
}

}  // namespace

// The name "denon" also stands in the card's Drivers and in linked, so it has to change in all
// these places together.
driver::Driver Driver() {
    return {
        .Name = "denon",
        .Brand = "Denon and Marantz",
        .MACs = {"00:05:cd", "00:06:78", "8c:a9:6f"},
        .Command = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
        .Linked = linked,
    };
}

}  // namespace tarnwel::denon
