#include "internal/drivers/samsungtv/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/device.h"

namespace tarnwel::samsungtv {
namespace {

using driver::Call;
using driver::World;

constexpr const char* usage =
    "usage: tarnwel-server samsungtv add [-dir d] [-name n] <ip> <mac> | list [-dir d]";

Result<void> add(const Call& call, const World& world, const driver::tv::Account& typed) {
    TRY(const auto saved, Link(world, typed));
    call.Say(Format("saved {}; choose Allow on the TV if it asks", saved.Label()));
    const auto doubt = Introduce(call.Ctx, world, saved);
    if (!doubt) {
        call.Say(Format("the TV didn't answer ({}); it will ask the first time Home uses it",
                        doubt.error()));
    } else if (!doubt->empty()) {
        call.Say(*doubt);
    }
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}\t{}\t{}", account.Label(), account.IP, account.MAC));
}

Result<void> runCommand(const Call& call) {
    std::string name;
    std::vector<std::string> words;
    const auto addTyped = [&](const World& world) {
        return add(call, world, {{.IP = words[0], .MAC = words[1]}, name});
    };
    const driver::Command command{
        .Name = "samsungtv",
        .Options = {{"name", &name, "the TV's name in Home"}},
        .Verbs = {{"add", addTyped}, driver::ListVerb(call, Accounts, show)},
        .NoVerb = usage,
        .Unknown = [](const auto&) { return usage; },
        .Rest = &words,
        .Check = [&](const std::string& verb) -> Result<void> {
            if (words.size() != (verb == "add" ? 2 : 0)) return Error(usage);
            return {};
        },
    };
    return command.Run(call);
}

std::string count(const std::vector<Account>& saved) { return Plural(saved.size(), "TV", "TVs"); }

std::vector<cards::Integration> makeCards(const World& world) {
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
        // The TV stays saved, whatever it answers.
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) -> Result<cards::StepResult> {
            TRY(const auto saved,
                Link(world, {{.IP = form.Get("ip"), .MAC = form.Get("mac")}, form.Get("name")}));
            const auto doubt = Introduce(context, world, saved);
            if (!doubt && Is(doubt.error(), ErrNotAllowed)) return doubt.error();
            return cards::StepResult{
                .Found = {saved.Label()},
                .Note = doubt.value_or(
                    "The TV didn't answer, so it will ask to allow the Tarnwel Helper the first "
                    "time the Home app turns it off or changes the volume.")};
        },
        .Status = Accounts.Status(world, count, "Adding the same TV again updates it."),
    }};
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (auto account : saved) {
        if (const auto checked = Check(account); !checked) {
            env.Logf("samsungtv: skipping {}: {}", account.Label(), checked.error());
            continue;
        }
        auto& device = running.Objects.Make<Device>(env.Ctx, env, account);
        TRY(const auto accessory, device.Build(env.IDs));
        driver::Launch(env, running, "samsungtv", account.Label(), {accessory}, device);
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Samsung TV", .Name = account.Label(), .Detail = account.IP};
}

driver::SavedEntry savedEntry(const Account& account) {
    return {.Ident = account.MAC, .Label = account.Label()};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "samsungtv",
        .Brand = "Samsung",
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, driver::tv::ForgetAccess);
            },
    };
}

}  // namespace tarnwel::samsungtv
