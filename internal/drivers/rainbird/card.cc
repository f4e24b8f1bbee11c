#include <algorithm>
#include <set>

#include "base/plural.h"
#include "base/text.h"
#include "internal/drivers/rainbird/account.h"
#include "internal/drivers/rainbird/driver.h"

namespace tarnwel::rainbird {
namespace {

// Keys of what the first step passes to the second: the controller's record, and the form's initial
// values.
constexpr const char* carriedAccount = "account";
constexpr const char* carriedName = "name";
constexpr const char* carriedZones = "zones";

Error explain(const Error& error) {
    if (Is(error, ErrRefused) || Is(error, ErrUndecipherable)) {
        return Error(
            "the controller refused the password; it's the one set for the controller in the Rain "
            "Bird app");
    }
    if (Is(error, ErrBusy)) {
        return Error(
            "the controller is busy: close the Rain Bird app (and any other sprinkler app), wait a "
            "minute and try again");
    }
    if (Is(error, ErrUnreachable)) {
        return Error(
            "no Rain Bird answered at that address: check it's on and on your WiFi, close the Rain "
            "Bird app, and try again");
    }
    return Wrap("couldn't read the controller", error);
}

// The fields start with the choices from when the controller was last added.
std::vector<cards::AddField> choices(const std::vector<int>& zones, const Account& saved) {
    const auto shown = [&](int zone) {
        return saved.Show.empty() || std::ranges::count(saved.Show, zone) > 0;
    };
    cards::AddField choice{.Name = "zones",
                           .Label = "Zones to show in the Home app",
                           .Help = "Leave out a zone with nothing on it.",
                           .Type = cards::Input::Checks};
    for (const int zone : zones) {
        choice.Options.push_back({std::to_string(zone), Format("Zone {}", zone), shown(zone)});
    }
    return {{.Name = "name",
             .Label = "Its name in the Home app",
             .Value = saved.Name.empty() ? "Sprinkler" : saved.Name},
            choice};
}

Result<cards::StepResult> look(const Context& context, const driver::World& world,
                               const cards::Submitted& form, cards::Carried& carried) {
    const auto address = CheckAddress(form.Get("addr"));
    if (!address) return Error("type the controller's address, such as 192.168.1.20");
    TRY(const auto saved, Accounts.Load(world));

    Tunnel tunnel(world, Access{.Address = *address, .Password = form.Get("password")});
    const auto info = Client(tunnel, context).ReadInfo();
    if (!info) return explain(info.error());
    auto account = AccountOf(*info, tunnel.Current());
    const auto same =
        std::ranges::find_if(saved, [&](const Account& one) { return one.IsSame(account); });
    const auto earlier = same != saved.end() ? *same : Account();
    if (account.Zones.empty()) account.Zones = earlier.Zones;
    if (account.Zones.empty()) return Error("the controller says it has no zones");

    const auto fields = choices(account.Zones, earlier);
    carried[carriedAccount] = json::Encode(account);
    carried[carriedName] = same == saved.end() ? "" : fields.front().Value;
    carried[carriedZones] =
        ZonesText(Account{.Zones = account.Zones, .Show = earlier.Show}.ShownZones());
    return cards::StepResult{
        .Prompt =
            Format("Found a Rain Bird {} with {} zones.", info->Model.Name(), account.Zones.size()),
        .Fields = fields,
    };
}

Result<cards::StepResult> save(const driver::World& world, const cards::Submitted& form,
                               cards::Carried& carried) {
    TRY(auto account, json::Decode<Account>(carried[carriedAccount]));
    std::set<int> ticked;
    for (const auto& value : form.All("zones")) {
        const auto zone = ParseNumber<int>(value);
        if (!zone || !account.HasZone(*zone)) {
            return Error("the controller has no zone " + Quote(value));
        }
        ticked.insert(*zone);
    }
    if (ticked.empty()) return Error("pick at least one zone to show in the Home app");
    account.Show.assign(ticked.begin(), ticked.end());
    account.Name = Trim(form.Get("name"));

    // Unchanged fields stay empty, so that Add keeps the saved values: another page may have
    // changed them meanwhile.
    if (ZonesText(account.Show) == carried[carriedZones]) account.Show.clear();
    if (account.Name == carried[carriedName]) account.Name.clear();
    TRY(const auto saved, Add(world, account));

    cards::StepResult result;
    for (const int zone : saved.ShownZones()) {
        result.Found.push_back(Format("{}, zone {}", saved.Label(), zone));
    }
    return result;
}

std::string count(const std::vector<Account>& saved) {
    return Plural(saved.size(), "controller", "controllers") + " in Home";
}

}  // namespace

std::vector<cards::Integration> makeCards(const driver::World& world) {
    return {{
        .ID = "rainbird",
        .Name = "Rain Bird",
        .About = "A sprinkler controller with a LNK WiFi module: each zone as a valve in the Home "
                 "app, to water and to see what's watering.",
        .Icon = cards::Icon::Sprinkler,
        .Drivers = {"rainbird"},
        .Address = "addr",
        .Fields =
            {
                {.Name = "addr",
                 .Label = "The controller's address",
                 .Help = "Filled in when you pressed Add beside it under Found at home. The Rain "
                         "Bird app also shows it, in the controller's WiFi settings."},
                {.Name = "password",
                 .Label = "The controller's password",
                 .Help = "The one set for the controller in the Rain Bird app, not your Rain Bird "
                         "account's.",
                 .Type = cards::Input::Password},
            },
        .Submit =
            [world](const Context& context, int step, const cards::Submitted& form,
                    cards::Carried& carried) {
                return step == 0 ? look(context, world, form, carried) : save(world, form, carried);
            },
        .Status = Accounts.Status(
            world, count, "Adding one again takes its new address, password or certificate."),
    }};
}

}  // namespace tarnwel::rainbird
