/*
 * Ties the Enphase gateway into the program: Driver returns one record with the names to find it
 * by and the functions to add, start, list and forget it. The command line or a card collects the
 * typed values, and both give them to Link, which returns the saved account. Start makes a Device
 * for each saved account. The shared state is the Accounts list, which the command, the card's
 * status, the account rows and the saved entries all use.
 */
#include "internal/drivers/enphase/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/enphase/device.h"

namespace tarnwel::enphase {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(60);

// typed is a copy, so the password read here never reaches the caller's variable, which the
// options point to.
Result<void> add(const Call& call, const World& world, Typed typed) {
    if (!typed.Email.empty()) {
        TRY(typed.Password, call.Console.ReadPassword(call.Ctx, "Enlighten password: "));
    }
    // The Scope is made after the password prompt, so that slow typing can't use up the 60
    // seconds.
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, typed));
    call.Say(Format("saved {} at {}; restart tarnwel-server -bridge to show it in Home",
                    saved.Label(), saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}", account.Label(), account.Host, account.DeviceKey()));
}

Result<void> runCommand(const Call& call) {
    // The options write through pointers into this variable before the add verb copies it, so it
    // must outlive Run.
    Typed typed;
    const driver::Command command{
        .Name = "enphase",
        .Options = {{"host", &typed.Host, "with add: the gateway's IP address"},
                    {"email", &typed.Email,
                     "with add: your Enlighten email, for firmware 7 and later"},
                    {"name", &typed.Name,
                     "with add: its name in Home (default: Enphase and its serial)"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, typed); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "enphase add or enphase list",
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "solar gateway", "solar gateways");
}

std::vector<cards::Integration> makeCards(const World& world) {
    // Email and password are optional, as gateways before firmware 7 take no sign-in. world is
    // captured by value, since Submit is called after this function has returned.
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
                          cards::Carried&) -> Result<cards::StepResult> {
            // The braces fill Typed by position: host, email, password, name.
            TRY(const auto saved, Link(context, world,
                                       {form.Get("host"), form.Get("email"), form.Get("password"),
                                        form.Get("name")}));
            return cards::StepResult{.Found = {saved.Label() + " (solar gateway)"}};
        },
        .Status =
            Accounts.Status(world, count, "Adding one again updates its address and sign-in."),
    }};
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Enphase gateway",
            .Name = account.Label(),
            .Detail = account.Email.empty() ? account.Host : account.Email};
}

driver::SavedEntry savedEntry(const Account& account) {
    // The serial is the identity, as two gateways may be given the same name.
    return {.Ident = account.Serial, .Label = account.Label() + " (solar gateway)"};
}

void forgetAccess(Account& gateway) {
    // Replaces just the Access part: host, pin, email, password and token become empty, while the
    // serial stays to identify the record. The new value is complete before it's assigned, so
    // reading gateway.Serial here works. Members outside Access, such as Name, keep their values,
    // which is why Firmware is cleared separately.
    static_cast<Access&>(gateway) = {.Serial = gateway.Serial};
    gateway.Firmware.clear();
}

// No hardware address is saved, so one saved gateway covers all that are found.
void linked(const accounts::Lists& lists, discover::Ours& ours) {
    if (lists.Holds(Accounts.Key)) ours.HaveAllOf("enphase");
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "enphase",
        .Brand = "Enphase",
        .MACs = {"00:1d:c0"},
        .Services = {"_enphase-envoy._tcp"},
        .Command = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::enphase
