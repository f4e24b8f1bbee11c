/*
 * Makes ratgdo boards known to the rest of the helper, as a table of hooks that Driver returns.
 * The console command and the card in the setup page both pass what was typed to Link, which
 * yields the saved account. All hooks work on the one saved list, Accounts: they show it, match it
 * with discovered devices, or start a Device for each entry. Adding a board doesn't start its
 * Device, hence the request to restart the helper.
 */
#include "internal/drivers/ratgdo/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/ratgdo/device.h"

namespace tarnwel::ratgdo {
namespace {

using driver::Call;
using driver::World;

// Counts from the call of Link, after the password prompt, so slow typing uses none of it.
constexpr auto addTimeout = std::chrono::seconds(20);

Result<void> add(const Call& call, const World& world, std::string_view host, std::string_view name,
                 const std::string& user) {
    // Input that can't be read counts as an empty password. Link then decides: a board that wants
    // one is refused, unless the password saved for it earlier fits.
    const auto password =
        call.Console.ReadSecretLine(call.Ctx, "web password (empty for none): ").value_or("");
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host, name, {user, password}));
    call.Say(Format("\nsaved {} at {}; restart the helper to bring it into Home", saved.Label(),
                    saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}", account.Label(), account.Host, account.DeviceKey()));
}

Result<void> runCommand(const Call& call) {
    std::string host;
    std::string name;
    std::string user;
    // The options hold pointers to the three locals above, and the verb reads these by reference.
    // So they must live until Run returns, and the verb sees the parsed values only because it
    // runs after the parsing.
    const driver::Command command{
        .Name = "ratgdo",
        .Options = {{"host", &host, "with add: the board's IP address"},
                    {"name", &name, "with add: its name in Home (default: Garage Door)"},
                    {"user", &user, "with add: the user name of its web page, if it has one"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, host, name, user); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "ratgdo add or ratgdo list",
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "garage door", "garage doors");
}

std::vector<cards::Integration> makeCards(const World& world) {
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
                          cards::Carried&) -> Result<cards::StepResult> {
            // The keys must match the Names in Fields. `world` is captured by value because the
            // card outlives this function, whose parameter is only a reference. An error from Link
            // goes back as the result of the step.
            TRY(const auto saved, Link(context, world, form.Get("host"), form.Get("name"),
                                       {form.Get("user"), form.Get("password")}));
            return cards::StepResult{.Found = {saved.Label() + " (garage door)"}};
        },
        .Status = Accounts.Status(world, count, "Adding one again updates its address."),
    }};
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "ratgdo garage door", .Name = account.Label(), .Detail = account.Host};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label() + " (garage door)"};
}

// Registers saved boards under their hardware address, so that a discovered one can be matched
// even when its IP address has changed. A list that can't be read adds none.
void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        ours.Have(account.MAC, {.Brand = "ratgdo",
                                .Name = account.Label(),
                                .Model = "ratgdo",
                                .Kind = "Garage door",
                                .Driver = "ratgdo"});
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "ratgdo",
        .Brand = "ratgdo",
        .Services = {"_esphomelib._tcp"},
        .Command = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                // Clears just the two things that a running Device learns by itself and saves. It
                // learns them again: ToldMAC when it next identifies the board, Digest when the
                // board next asks for it.
                return driver::Entries(Accounts, lists, savedEntry, [](Account& board) {
                    board.Login.Digest = false;
                    board.ToldMAC.reset();
                });
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::ratgdo
