/*
 * Makes Sonos one of the helper's drivers: Driver returns a record of callbacks, and the rest are
 * those callbacks and their helpers. A household is added through Link, either by the add verb or
 * by the card's Submit. When the driver starts, start reads the saved accounts and launches a
 * Household for each one that has players. The other callbacks only read the saved accounts, to
 * show them or to tell discovery which devices are known.
 */
#include "internal/drivers/sonos/driver.h"

#include "base/join.h"
#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/sonos/account.h"
#include "internal/drivers/sonos/device.h"

namespace tarnwel::sonos {
namespace {

using driver::Call;
using driver::World;

// Bounds the whole call of Link, not each request in it.
constexpr auto addTimeout = std::chrono::seconds(30);

// A restart is needed because start reads the saved accounts just once.
Result<void> add(const Call& call, const World& world, std::string_view host) {
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host));
    call.Say(Format("saved {} from {}; restart the helper to bring it into Home", saved.Label(),
                    saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    for (const auto& player : account.Players) {
        call.Say(
            Format("{}  {}  {}  {}", player.Name(), player.Model, player.Host, player.DeviceKey()));
    }
}

Result<void> runCommand(const Call& call) {
    std::string host;
    // Run fills host through the pointer, and the add verb reads it by reference afterwards, so
    // host must outlive Run.
    const driver::Command command{
        .Name = "sonos",
        .Options = {{"host", &host, "with add: any Sonos speaker's IP address"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, host); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "sonos add or sonos list",
    };
    return command.Run(call);
}

// Adds up the rooms of all households: one with 2 players and one with 1 give "3 rooms". Without
// rooms the text is empty, and the card then shows no status.
std::string count(const std::vector<Account>& saved) {
    size_t rooms = 0;
    for (const auto& account : saved) rooms += account.Players.size();
    return rooms == 0 ? "" : Plural(rooms, "room", "rooms");
}

std::vector<cards::Integration> makeCards(const World& world) {
    return {{
        .ID = "sonos",
        .Name = "Sonos",
        .About = "Each Sonos room in the Home app: a switch that plays and pauses, and a light for "
                 "its volume and mute. Type any one speaker's IP address, shown in the Sonos app "
                 "under Settings, System, About My System.",
        .Icon = cards::Icon::Speaker,
        .Local = true,
        .Drivers = {"sonos"},
        .Fields = {{.Name = "host", .Label = "IP address"}},
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) -> Result<cards::StepResult> {
            // Submit holds its own copy of world, because it's called after makeCards has
            // returned.
            TRY(const auto saved, Link(context, world, form.Get("host")));
            cards::StepResult result;
            for (const auto& player : saved.Players) {
                result.Found.push_back(player.Name() + " (Sonos)");
            }
            return result;
        },
        .Status = Accounts.Status(world, count, "Adding one again finds new rooms and addresses."),
    }};
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& account : OnePerPlayer(saved)) {
        // OnePerPlayer keeps an account that has lost its last player to a later one: of 1:A and
        // 3:CA, the first is left empty.
        if (account.Players.empty()) continue;

        // Made in running.Objects and not as a local, so that it's still there after start has
        // returned.
        auto& household = running.Objects.Make<Household>(env, account);
        const auto accessories = household.Accessories();
        driver::Launch(env, running, "sonos", account.Label(), accessories, household,
                       health::Told::ByDriver);  // one speaker may be unplugged
    }
    return running;
}

cards::Account accountRow(const Account& account) {
    return {.Kind = "Sonos", .Name = account.Label(), .Detail = account.Host};
}

driver::SavedEntry savedEntry(const Account& account) {
    const auto& players = account.Players;
    auto label =
        Format("Sonos system {} ({})", account.ID, Plural(players.size(), "room", "rooms"));
    // With the rooms Den and Bath, the label is "Sonos system A (2 rooms): Den, Bath".
    if (!players.empty()) label += ": " + JoinTexts(players, ", ", &Player::Name);
    return {.Ident = account.ID, .Label = label};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    // Nothing can be returned from here, so a list that can't be read counts as empty.
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        for (const auto& player : account.Players) {
            ours.Have(MACOf(player.ID), {.Brand = "Sonos",
                                         .Name = player.Name(),
                                         .Model = player.Model,
                                         .Kind = "Speaker",
                                         .Driver = "sonos"});
        }
    }
}

}  // namespace

// The MACs are the first three octets of hardware addresses, in the lower-case form that MACOf
// gives.
driver::Driver Driver() {
    return {
        .Name = "sonos",
        .Brand = "Sonos",
        .MACs = {"00:0e:58", "34:7e:5c", "38:42:0b", "48:a6:b8", "54:2a:1b", "5c:aa:fd", "78:28:ca",
                 "94:9f:3e", "b8:e9:37", "c4:38:75", "f0:f6:c1"},
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
        .Linked = linked,
    };
}

}  // namespace tarnwel::sonos
