/*
 * Gives the helper its Harmony driver: a command with the verbs add and list, a card with a form,
 * and a Device started for each saved hub. The command's add and the card's form both go through
 * Link, which returns the account as it was saved. Accounts is the store that they all share:
 * listing, card status, account rows, saved entries and the start of the devices read from it.
 */
#include "internal/drivers/harmony/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/harmony/account.h"
#include "internal/drivers/harmony/device.h"

namespace tarnwel::harmony {
namespace {

using driver::Call;
using driver::World;

// Limits the whole of Link, not each request within it. The card's form passes its own context on
// without this limit.
constexpr auto addTimeout = std::chrono::seconds(30);

Result<void> add(const Call& call, const World& world, std::string_view host,
                 std::string_view name) {
    // When Link fails, TRY returns its error here, so the line that says "saved" is said only for
    // a saved hub.
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host, name));
    call.Say(Format("saved {} at {} with {} activities; restart the helper to bring it into Home",
                    saved.Label(), saved.Host, saved.ActivityCount()));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}  {} activities", account.Label(), account.Host, account.DeviceKey(),
                    account.ActivityCount()));
}

Result<void> runCommand(const Call& call) {
    // The options write through these pointers and the add verb reads the strings by reference, so
    // both must outlive command.Run. Without -name the string stays empty, and a hub that was
    // saved before keeps its name.
    std::string host;
    std::string name;
    const driver::Command command{
        .Name = "harmony",
        .Options =
            {
                {"host", &host, "with add: the hub's IP address"},
                {"name", &name, "with add: its name in Home (default: Harmony Hub)"},
            },
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, host, name); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "harmony add or harmony list",
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) { return Plural(saved.size(), "hub", "hubs"); }

std::vector<cards::Integration> makeCards(const World& world) {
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
                          cards::Carried&) -> Result<cards::StepResult> {
            // The lambda holds its own copy of world, because a form is submitted after makeCards
            // has returned.
            TRY(const auto saved, Link(context, world, form.Get("host"), form.Get("name")));
            return cards::StepResult{
                .Found = {Format("{} ({} activities)", saved.Label(), saved.ActivityCount())}};
        },
        .Status = Accounts.Status(world, count,
                                  "Adding it again reads its activities and address again."),
    }};
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Harmony Hub", .Name = account.Label(), .Detail = account.Host};
}

// The ID is the key because adding a hub again can change its address.
driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label() + " (Harmony Hub)"};
}

}  // namespace

// The lambdas capture nothing, so the returned driver keeps no state of its own; what is saved is
// looked up through Accounts at each call.
driver::Driver Driver() {
    return {
        .Name = "harmony",
        .Brand = "Logitech Harmony",
        .Command = runCommand,
        .Start = [](const auto& env) { return driver::StartEach<Device>(env, Accounts); },
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::harmony
