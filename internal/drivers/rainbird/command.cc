/*
 * Implements the rainbird commands that probe a controller, save it as an account and accept its
 * new certificate. addOptions ties the flags to one shared struct, and the check it installs also
 * parses the zone list, so a verb can rely on the zones only after that check has run. Probing
 * prints what the controller tells and returns an unsaved account; adding builds on it and then
 * saves. Repinning starts from a saved account and changes it only after the controller has shown
 * the expected serial number.
 */
#include "internal/driver/kit/command.h"

#include <algorithm>
#include <set>

#include "base/text.h"
#include "internal/drivers/rainbird/account.h"
#include "internal/drivers/rainbird/driver.h"
#include "platform/files/files.h"

namespace tarnwel::rainbird {
namespace {

using driver::Call;
using driver::World;

constexpr auto probeTimeout = std::chrono::seconds(120);
constexpr auto repinTimeout = std::chrono::seconds(60);
constexpr int maxZone = 32;

struct options {
    // The options point at these texts; Check fills zones from zonesText.
    std::string address, name, serial, scheme, zonesText;
    std::vector<int> zones;
};

// The set sorts the zones and drops duplicates: "3, 1,3" gives 1 and 3. A blank text gives an
// empty list, which means that no choice was made.
Result<std::vector<int>> parseZones(std::string_view text) {
    if (Trim(text).empty()) return std::vector<int>();
    std::set<int> zones;
    for (const auto item : Split(text, ',')) {
        // Text that isn't a number becomes 0 and so fails the same range check.
        const auto zone = ParseNumber<int>(Trim(item)).value_or(0);
        if (zone < 1 || zone > maxZone) {
            return Errorf("-zones: {} is not a zone number", Quote(Trim(item)));
        }
        zones.insert(zone);
    }
    return std::vector(zones.begin(), zones.end());
}

// Options holds bare pointers into the struct. The copy of the shared pointer in Check keeps it
// alive even if the caller drops the returned one, as shareOptions does.
std::shared_ptr<const options> addOptions(driver::Command& command) {
    const auto given = std::make_shared<options>();
    command.Options.insert(
        command.Options.end(),
        {
            {"addr", &given->address, "the controller's IP address or host name"},
            {"name", &given->name, "with add: the accessory's name in Home (default Sprinkler)"},
            {"serial", &given->serial,
             "with repin: the controller's serial number (default: the only one)"},
            {"scheme", &given->scheme,
             "with probe or add: http or https (default: try HTTPS, then HTTP)"},
            {"zones", &given->zonesText,
             "with add: the zones to show in Home, such as 1,2 (default: the ones saved before, or "
             "all)"},
        });
    command.Check = [given, name = command.Name](const std::string& verb) -> Result<void> {
        if (!given->scheme.empty() && given->scheme != "http" && given->scheme != "https") {
            return Error("-scheme is http or https");
        }
        TRY(given->zones, parseZones(given->zonesText));
        // Other commands can carry these options through shareOptions, so the command's name is
        // checked along with the verb.
        if (!given->zones.empty() && (name != "rainbird" || verb != "add")) {
            return Error("-zones goes with rainbird add");
        }
        return {};
    };
    command.Unknown = [name = command.Name](const std::string& verb) {
        return Format(
            "unknown command {}: bridge pin, rainbird probe, rainbird add, rainbird repin",
            Quote(Format("{} {}", name, verb)));
    };
    return given;
}

std::string pinText(const std::string& pin) { return pin.empty() ? "none (plain HTTP)" : pin; }

void sayInfo(const Call& call, const Info& info, const Access& access) {
    std::vector<uint8_t> supported;
    // Goes through OptionalCommands and not the set, so the codes come out in the order of asking:
    // 4B 42 4C, where the set would give 42 4B 4C.
    for (const uint8_t code : OptionalCommands) {
        if (info.Supports.contains(code)) supported.push_back(code);
    }
    const auto& model = info.Model;
    call.Say(Format("Model:       {} ({:04X}, protocol {}.{})", model.Name(), model.ID, model.Major,
                    model.Minor));
    call.Say("Firmware:    " + (info.Firmware.empty() ? "unknown" : info.Firmware));
    call.Say("Serial:      " + info.Serial);
    call.Say("Zones:       " + ZonesText(info.Zones));
    call.Say("Supports:    " + SpacedHex(supported));
    call.Say("Transport:   " + access.Scheme);
    call.Say("Certificate: " + pinText(access.Pin));
}

// The delay comes as a result of its own, so that failing to read it prints "unknown" and doesn't
// fail the probe.
void sayState(const Call& call, const State& state, const Result<int>& delay) {
    call.Say(Format("Watering:    {}; rain sensor {}; delay {}", state.IrrigationOn ? "on" : "off",
                    state.RainSensor ? "tripped" : "dry",
                    delay ? Format("{} days", *delay) : "unknown"));
    call.Say(state.ActiveZone == 0
                 ? "Running:     nothing"
                 : Format("Running:     zone {}, {} s left", state.ActiveZone, state.Remaining));
}

Result<Account> probe(const Call& call, const World& world, const options& given) {
    if (given.address.empty()) return Error("-addr is needed");
    Access access{.Scheme = given.scheme};
    TRY(access.Address, CheckAddress(given.address));
    TRY(access.Password, call.Console.ReadPassword(call.Ctx, "Rain Bird controller password: "));

    Tunnel tunnel(world, access);
    // Set up after the prompt, so that the time spent typing doesn't count.
    const Scope limited(call.Ctx, probeTimeout);
    const Client client(tunnel, limited);
    TRY(const auto info, client.ReadInfo());
    TRY(const auto state, client.ReadState(info.Supports));
    // Takes Current() and not access: the scheme may have been left open, and the pin is learned
    // while connecting.
    sayInfo(call, info, tunnel.Current());
    sayState(call, state,
             info.Supports.contains(sip::CombinedState) ? state.DelayDays : client.ReadRainDelay());
    return AccountOf(info, tunnel.Current());
}

Result<void> report(const Call& call, const World& world, const options& given) {
    TRY(probe(call, world, given));
    return {};
}

Result<void> add(const Call& call, const World& world, const options& given) {
    TRY(auto account, probe(call, world, given));
    account.Name = given.name;
    account.Show = given.zones;
    TRY(const auto saved, Add(world, account));
    // Uses the record that Add returned, since without -zones the zones may come from an earlier
    // save.
    call.Say(Format(
        "\nSaved Rain Bird {} in {}, showing {}. Restart tarnwel-server with -bridge to show it in "
        "Home.",
        saved.Serial, files::Join(world.Dir, "accounts.json"),
        saved.Show.empty() ? "every zone" : "zones " + ZonesText(saved.Show)));
    return {};
}

Result<void> repin(const Call& call, const World& world, const options& given) {
    TRY(const auto saved, Accounts.Load(world));
    // A sole account needs no -serial. In other cases the given text must equal an account's
    // serial.
    const auto account = given.serial.empty() && saved.size() == 1
                             ? saved.begin()
                             : std::ranges::find(saved, given.serial, &Account::Serial);
    if (account == saved.end()) return Error("no such Rain Bird; pass -serial");

    auto unpinned = account->Access;
    // A pin shows that HTTPS was in use. The scheme has to be fixed before the pin is cleared, or
    // the tunnel would be free to fall back to plain HTTP.
    if (!unpinned.Pin.empty() && unpinned.Scheme.empty()) unpinned.Scheme = "https";
    unpinned.Pin.clear();
    Tunnel tunnel(world, unpinned);
    TRY(const auto info, Client(tunnel, Scope(call.Ctx, repinTimeout)).ReadInfo());
    // Comes before anything is saved: the address may belong to another controller by now, whose
    // certificate must not end up in this account.
    if (info.Serial != account->ReportedSerial()) {
        return Errorf("{} is serial {}, not {}", unpinned.Address, info.Serial, account->Serial);
    }
    const auto learned = tunnel.Current();
    TRY(UpdateAccount(world, account->Serial, [&](Account& record) {
        record.Access.Scheme = learned.Scheme;
        record.Access.Pin = learned.Pin;
    }));
    call.Say(
        Format("Rain Bird {}: certificate {} trusted.", account->Serial, pinText(learned.Pin)));
    return {};
}

}  // namespace

void shareOptions(driver::Command& command) { addOptions(command); }

Result<void> runCommand(const Call& call) {
    driver::Command command{.Name = "rainbird"};
    const auto given = addOptions(command);
    command.Verbs = {
        {"probe", [&](const World& world) { return report(call, world, *given); },
         driver::ReadOnly},
        {"add", [&](const World& world) { return add(call, world, *given); }},
        {"repin", [&](const World& world) { return repin(call, world, *given); }},
    };
    return command.Run(call);
}

}  // namespace tarnwel::rainbird
