/*
 * Ties the Xbox parts together for the helper: the command line, the card with its form, and the
 * accessories that run. Driver() hands out these entry points. The command and the card both add
 * consoles through Link, while start reads the saved list and builds a Device for each record.
 * Health entries, rows and saved entries agree on a console's label because they all take it from
 * Label().
 */
#include "internal/drivers/xbox/driver.h"

#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/xbox/account.h"
#include "internal/drivers/xbox/device.h"

namespace tarnwel::xbox {
namespace {

using driver::Call;
using driver::World;

constexpr const char* usage = "usage: tarnwel-server xbox add [-name NAME] ADDRESS LIVE-ID | list";

// Says what Link saved and not what was typed: the address comes with its port, as in "b:5050",
// and a name from earlier shows.
Result<void> add(const Call& call, const World& world, const Account& typed) {
    TRY(const auto saved, Link(world, typed));
    call.Say(Format("saved {} at {}; restart the helper to show it in Home", saved.NameInHome(),
                    saved.Address));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}\t{}\t{}", account.ID, account.Address, account.NameInHome()));
}

Result<void> runCommand(const Call& call) {
    // `command` holds a pointer or reference to each of these two, so they have to live until Run
    // returns.
    std::string name;
    std::vector<std::string> words;
    const auto addTyped = [&](const World& world) {
        return add(call, world, {.ID = words[1], .Name = name, .Address = words[0]});
    };
    const driver::Command command{
        .Name = "xbox",
        .Options = {{"name", &name, "the name in Home"}},
        .Verbs = {{"add", addTyped}, driver::ListVerb(call, Accounts, show)},
        .NoVerb = usage,
        .Unknown = [](const auto&) { return usage; },
        .Rest = &words,
        .Check = [&](const std::string& verb) -> Result<void> {
            // addTyped relies on this, since it takes words[0] and words[1] unchecked. Three words
            // fail too, as when the option comes last: "add a ID -name=Den".
            if (verb == "add" && words.size() != 2) return Error(usage);
            return {};
        },
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) { return Format("{} consoles", saved.size()); }

// The Name of a field is the key that Submit looks up in the form, so the two have to change
// together.
std::vector<cards::Integration> makeCards(const World& world) {
    return {{
        .ID = "xbox",
        .Name = "Microsoft Xbox",
        .About = "Xbox One and Xbox Series consoles: turn one on from the Home app and see whether "
                 "it's on. The console needs Sleep (instant-on) as its power mode, and turning it "
                 "off stays on the console or its controller.",
        .Icon = cards::Icon::GameConsole,
        .Local = true,
        .Drivers = {"xbox"},
        .Address = "address",
        .Fields =
            {
                {.Name = "address",
                 .Label = "The console's address",
                 .Help = "On the console: Settings, General, Network settings, Advanced settings, "
                         "IP address."},
                {.Name = "liveid",
                 .Label = "Xbox Live device ID",
                 .Help = "On the console: Settings, System, Console info. 16 letters and digits."},
                {.Name = "name", .Label = "Name in Home", .Optional = true},
            },
        .Submit = [world](const Context&, int, const cards::Submitted& form,
                          cards::Carried&) -> Result<cards::StepResult> {
            const Account typed{
                .ID = form.Get("liveid"), .Name = form.Get("name"), .Address = form.Get("address")};
            TRY(const auto saved, Link(world, typed));
            // Gives "Den (Xbox)" for a console saved as Den, even if the form left the name empty
            // this time.
            return cards::StepResult{.Found = {saved.NameInHome() + " (Xbox)"}};
        },
        .Status = Accounts.Status(world, count, "Add another console here."),
    }};
}

// An empty list is no failure: it gives a Running without accessories.
Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : saved) {
        // The health entry doesn't mark the accessory unreachable: Home would stop reading it, and
        // only a read can show that the console is back.
        auto& health = env.Health.Add("xbox", account.Label());
        // `Objects` owns the device, because the accessory's handlers and the poll below refer to
        // it long after this loop.
        auto& device = running.Objects.Make<Device>(env.Ctx, account, health.Reporter());
        TRY(const auto accessory, device.Build(env.IDs));
        running.Accessories.push_back(accessory);
        // Starts only after Build has succeeded. `device` refers to the object in `Objects` and
        // not to a variable of this iteration, so the capture stays valid.
        health.Go([&](const Context& context) { device.Run(context); });
    }
    return running;
}

// Health repeats the label under which start added the entry; the two texts have to be the same.
cards::Account accountRow(const Account& account) {
    return {.Kind = "Xbox",
            .Name = account.NameInHome(),
            .Detail = account.Address,
            .Health = {account.Label()}};
}

// The ID identifies a record here as it does in Link, so a new name or address leaves Ident as it
// was.
driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.ID, .Label = account.Label()};
}

}  // namespace

// Reads no file and contacts no console: work begins when one of these functions is called.
driver::Driver Driver() {
    return {
        .Name = "xbox",
        .Brand = "Microsoft Xbox",
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::xbox
