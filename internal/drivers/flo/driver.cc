#include "internal/drivers/flo/driver.h"

#include <algorithm>
#include <iterator>
#include <set>

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/flo/device.h"
#include "platform/net/neighbors.h"

namespace tarnwel::flo {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(60);

// The subcommand

Result<void> add(const Call& call, const World& world, std::string_view email,
                 std::string_view mode) {
    if (email.empty()) return Error("-email is needed");
    TRY(ValveMode(mode));
    TRY(const auto password, call.Console.ReadPassword(call.Ctx, "Moen Flo password: "));
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, email, password, mode,
                               [&](const std::string& line) { call.Say(line); }));
    call.Say(
        Format("saved {} Flo devices (shutoff valve: {}); restart tarnwel-server -bridge to "
               "show them in Home",
               saved.Devices.size(), saved.Mode()));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{} (valve {})", account.Email, account.Mode()));
    for (const auto& device : account.Devices) {
        call.Say(Format("  {}  {}  {}  {}", device.Name, KindText(device.Kind()), device.Model,
                        device.ID));
    }
}

Result<void> runCommand(const Call& call) {
    std::string email;
    std::string mode;
    const driver::Command command{
        .Name = "flo",
        .Options = {{"email", &email, "with add: the Moen Flo account's email"},
                    {"valve", &mode,
                     "with add: what Home may do to a shutoff: close-only (default), control (open "
                     "and close) or read-only"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, email, mode); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "flo add or flo list",
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command flo {}: add, list", verb);
            },
    };
    return command.Run(call);
}

// The card

Result<cards::StepResult> submit(const Context& context, const World& world,
                                 const cards::Submitted& form) {
    const auto picked = form.Get("valve");
    const auto mode = ValveMode(picked);
    if (!mode) return Error("pick what the Home app may do to the valve");
    const auto accounts = Accounts.Load(world).value_or(std::vector<Account>());
    const auto key = LowerCase(Trim(form.Get("email")));
    const bool isSaved = std::ranges::count(accounts, key, &Account::Key) > 0;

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
cards::AddField valveField(const World& world) {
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

std::vector<cards::Integration> makeCards(const World& world) {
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

// The driver

std::string healthName(const SavedDevice& device) { return "Flo " + device.Label(); }

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    std::set<std::string> started;
    for (const auto& account : saved) {
        auto& client = running.Objects.Make<Client>(
            env, driver::SavedAccess<Login>(env, Accounts, account, &Account::Key));
        for (const auto& device : account.Devices) {
            if (device.Kind() == Kind::Unknown) continue;
            if (!started.insert(device.ID).second) {
                env.Logf("flo {} is saved under two accounts; keeping the first", device.Label());
                continue;
            }
            auto& made = running.Objects.Make<Device>(env, client, device, account.Mode());
            TRY(const auto accessory, made.Build(env.IDs));
            driver::Launch(env, running, "flo", healthName(device), {accessory}, made);
        }
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    const auto devices = Plural(account.Devices.size(), "device", "devices");
    cards::Account row{.Kind = "Moen Flo",
                       .Name = account.Email,
                       .Detail = Format("{}, valve {}", devices, account.Mode())};
    std::ranges::transform(account.Devices, std::back_inserter(row.Health), healthName);
    return row;
}

driver::SavedEntry savedEntry(const Account& account) {
    return {
        .Ident = account.Email,
        .Label = Format("Moen Flo account {} ({} devices)", account.Email, account.Devices.size())};
}

void forgetAccess(Account& account) { static_cast<Login&>(account) = {.Email = account.Email}; }

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        for (const auto& device : account.Devices) {
            ours.Have(net::MAC(device.MAC), {.Brand = "Moen Flo",
                                             .Name = device.Name,
                                             .Model = device.Model,
                                             .Kind = device.Product(),
                                             .Driver = "flo"});
        }
    }
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "flo",
        .Brand = "Moen Flo",
        .Vendor = "Moen",
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved =
            [](const auto& lists) {
                return driver::Entries(Accounts, lists, savedEntry, forgetAccess);
            },
        .Linked = linked,
    };
}

}  // namespace tarnwel::flo
