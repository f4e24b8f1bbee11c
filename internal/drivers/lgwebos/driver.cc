/*
 * Makes LG TVs available to the rest of the program in two ways: a command with the verbs add and
 * list, and a card with a form. Both the add verb and the form hand what was typed to Link, which
 * pairs with the TV, and then ask DoubtMAC for a remark on the saved address. The listing, the
 * card's status and the account rows all read the same Accounts store, and starting the driver
 * gives each saved account its own Device.
 */
#include "internal/drivers/lgwebos/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/driver/kit/saved_tv.h"
#include "internal/drivers/lgwebos/account.h"
#include "internal/drivers/lgwebos/device.h"

namespace tarnwel::lgwebos {
namespace {

using driver::Call;
using driver::World;

constexpr Duration addTimeout = std::chrono::seconds(120);

// Both addresses are checked before the TV is contacted, while a missing name is fine and shows as
// "the TV". The notice about the screen has to come before Link, because Link waits there for the
// person to answer the prompt.
Result<void> add(const Call& call, const World& world, const Account& typed) {
    if (typed.IP.empty() || typed.MAC.empty()) return Error("-ip and -mac are needed");
    call.Say("choose Accept on the TV's screen");
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, typed));
    call.Say(Format("saved {}; restart tarnwel-server -bridge to show it in Home",
                    saved.NameOr("the TV")));
    // The account is saved by now, so a doubt about its MAC address is only said and add still
    // succeeds.
    const auto doubt = driver::tv::DoubtMAC(world, Accounts, saved);
    if (!doubt.empty()) call.Say(doubt);
    return {};
}

// Prints whether there is a token, never the token itself.
void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}  {}", account.NameOr("LG TV"), account.IP, account.MAC,
                    account.Token.empty() ? "not paired" : "paired"));
}

// The options hold pointers into `typed` and the add verb refers to it, so it must live until Run
// returns. Run fills it from the options first, and only then may the verb read it.
Result<void> runCommand(const Call& call) {
    Account typed;
    const driver::Command command{
        .Name = "lgwebos",
        .Options = {{"ip", &typed.IP, "with add: the TV's IP address"},
                    {"mac", &typed.MAC, "with add: the TV's MAC address, to turn it on"},
                    {"name", &typed.Name, "with add: the TV's name in Home"}},
        .Verbs = {{"add", [&](const World& world) { return add(call, world, typed); }},
                  driver::ListVerb(call, Accounts, show)},
        .NoVerb = "lgwebos add or lgwebos list",
        .Unknown =
            [](const auto& verb) { return "unknown command lgwebos " + verb + ": add, list"; },
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "TV", "TVs") + " added";
}

// Submit copies `world`, because the card is returned and its form is sent after the reference
// given here may be gone.
std::vector<cards::Integration> makeCards(const World& world) {
    return {{
        .ID = "lgwebos",
        .Name = "LG TV",
        .About = "An LG webOS TV in the Home app: on and off, inputs, volume and the remote. The "
                 "TV asks once to allow the helper.",
        .Icon = cards::Icon::Television,
        .Local = true,
        .Drivers = {"lgwebos"},
        .Address = "ip",
        .Fields =
            {
                {.Name = "name", .Label = "Name", .Optional = true},
                {.Name = "ip",
                 .Label = "The TV's IP address",
                 .Help = "Settings, Network, on the TV"},
                {.Name = "mac",
                 .Label = "The TV's MAC address",
                 .Help = "Settings, Support, TV Information; it turns the TV on"},
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) -> Result<cards::StepResult> {
            // An error from Link ends the step here. A TV saved without a name is reported as "LG
            // TV (Television)".
            TRY(const auto saved,
                Link(context, world,
                     {{.IP = form.Get("ip"), .MAC = form.Get("mac")}, form.Get("name")}));
            return cards::StepResult{.Found = {saved.NameOr("LG TV") + " (Television)"},
                                     .Note = driver::tv::DoubtMAC(world, Accounts, saved)};
        },
        .Status = Accounts.Status(
            world, count, "Adding the same TV again pairs it again and updates its address."),
    }};
}

// A TV without a name shows its ID here, since the address already stands in Detail; savedEntry
// falls back to the address instead.
cards::Account accountRow(const Account& account) {
    return {.Kind = "LG TV",
            .Name = account.NameOr(account.ID),
            .Detail = account.IP,
            .Health = {account.Label()}};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = "LG TV " + account.NameOr(account.IP)};
}

void forgetAccess(Account& tv) {
    tv.Name = tv.Label();  // a TV without a name is called by its address
    driver::tv::ForgetAccess(tv);
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "lgwebos",
        .Brand = "LG",
        .Command = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
    };
}

}  // namespace tarnwel::lgwebos
