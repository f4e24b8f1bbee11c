/*
 * Ties the Broadlink driver together: Driver() hands out the hooks for the subcommand, the card,
 * the start and the views of what is saved. The subcommand and the card change the saved list
 * through Link and SaveCode. start reads that list and makes a Device with its own client for each
 * blaster, then launches those that have something to show. The two sides meet only in the saved
 * list, so saving a code doesn't reach a Device that is already running.
 */
#include "internal/drivers/broadlink/driver.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/driver/kit/command.h"
#include "internal/driver/kit/launch.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/broadlink/account.h"
#include "internal/drivers/broadlink/device.h"
#include "platform/net/neighbors.h"

namespace tarnwel::broadlink {
namespace {

using namespace std::chrono_literals;
using driver::Call;
using driver::World;

constexpr auto addTimeout = 30s;
constexpr auto learnPollInterval = 1s;

// The values of the options.
struct request {
    std::string ip;
    std::string name;
    bool sensors = false;
    std::string device;
    bool off = false;
    std::string onCode;
    std::string offCode;
    Duration wait = 30s;
    // Filled by driver::Command with the options that were given; add needs it because a bool
    // can't say that it was left out.
    std::set<std::string> given;
};

// Each option holds a pointer into the request, which must therefore stay in place while they are
// parsed.
std::vector<Option> optionsOf(request& to) {
    return {
        {"ip", &to.ip, "with add: the device's IP address"},
        {"name", &to.name,
         "with add: the device's name in Home; with learn and code: the switch's name"},
        {"sensors", &to.sensors, "with add: show the temperature (and an RM4's humidity) in Home"},
        {"device", &to.device,
         "with learn and code: the device's name, IP or MAC, when more than one is saved"},
        {"off", &to.off, "with learn: this is the switch's off code"},
        {"on", &to.onCode, "with code: the code Home's on sends, hex or base64"},
        {"off-code", &to.offCode, "with code: the code Home's off sends, hex or base64"},
        {"wait", &to.wait, "with learn: how long to wait for the remote's button"},
    };
}

void printSaved(const Call& call, const std::string& what) {
    call.Say("saved " + what);
    call.Say("restart tarnwel-server -bridge to show it in Home");
}

Result<void> add(const Call& call, const World& world, const request& asked) {
    std::optional<bool> sensors;
    // An empty optional leaves the setting of a saved blaster alone, while false switches its
    // sensors off.
    if (asked.given.contains("sensors")) sensors = asked.sensors;
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, asked.name, asked.ip, sensors));
    printSaved(call,
               Format("{} ({}, type {:04x})", saved.NameOr(saved.MAC), saved.MAC, saved.Type));
    return {};
}

Result<Code> namedCode(const request& asked) {
    if (Trim(asked.name).empty()) return Error("give the switch a name with -name");
    return Code{.Name = std::string(Trim(asked.name))};
}

Result<void> learn(const Call& call, const World& world, const request& asked) {
    // The name, the blaster and its client are settled first, so nobody presses a button in vain
    // because of a wrong option.
    TRY(auto code, namedCode(asked));
    TRY(const auto config, Pick(world, asked.device));
    TRY(auto client, NewClient(world, config));

    call.Say(Format("point the remote at {} and press the button", config.NameOr(config.IP)));
    // Learn gives up when the time in -wait is over. The octets are saved as hexadecimal digits,
    // one of the forms that ParseCode reads.
    TRY(const auto heard, client.Learn(Scope(call.Ctx, asked.wait), learnPollInterval));
    (asked.off ? code.Off : code.On) = Hex(heard);
    // SaveCode merges by name: after "TV" was learned as on, learning "TV" with -off adds the off
    // code, and the button becomes an on/off switch.
    TRY(SaveCode(world, config.MAC, code));
    printSaved(call, Format("{}'s {} code", code.Name, asked.off ? "off" : "on"));
    return {};
}

Result<void> enter(const Call& call, const World& world, const request& asked) {
    TRY(auto code, namedCode(asked));
    TRY(const auto config, Pick(world, asked.device));
    code.On = Trim(asked.onCode);
    code.Off = Trim(asked.offCode);
    // One half is enough: an off code alone can complete a name that was saved with an on code.
    if (code.On.empty() && code.Off.empty()) {
        return Error("give the code with -on (and -off-code for an on/off pair)");
    }
    // The octets are dropped; ParseCode is called for its error, so that a mistyped code is
    // refused now and not left out by Device at the next start.
    if (!code.On.empty()) TRY(ParseCode(code.On));
    if (!code.Off.empty()) TRY(ParseCode(code.Off));
    TRY(SaveCode(world, config.MAC, code));
    printSaved(call, code.Name);
    return {};
}

void show(const Call& call, const Config& config) {
    call.Say(Format("{}  {}  {}", config.NameOr("Broadlink"), config.IP, config.MAC));
    for (const auto& code : config.Codes) {
        // An empty Off is also what makes Device::addSwitch treat the code as a button.
        call.Say(Format("  {} ({})", code.Name, code.Off.empty() ? "button" : "on/off"));
    }
}

Result<void> runCommand(const Call& call) {
    request asked;
    const driver::Command command{
        .Name = "broadlink",
        .Options = optionsOf(asked),
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, asked); }},
                {"learn", [&](const World& world) { return learn(call, world, asked); }},
                {"code", [&](const World& world) { return enter(call, world, asked); }},
                driver::ListVerb(call, Accounts, show),
            },
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command broadlink {}: add, learn, code, list", verb);
            },
        .Given = &asked.given,
    };
    return command.Run(call);
}

std::string count(const std::vector<Config>& saved) {
    return Plural(saved.size(), "device", "devices") + " added";
}

// Chooses what the card says after saving. With codes or sensors Home has something to show, so
// the name is enough. A new blaster has neither, and the note then tells how to teach it a first
// code.
cards::StepResult added(const World& world, const Config& saved) {
    const auto name = saved.NameOr(saved.MAC);
    if (!saved.Codes.empty() || saved.Sensors) return {.Found = {name}};
    // DirArg follows the word learn with no space between them, so one that isn't empty must bring
    // its own.
    return {
        .Note = Format(
            "On the helper's computer, run tarnwel-server broadlink learn{} -name \"TV power\", "
            "point the remote at the Broadlink device and press the button. Then restart the "
            "helper.",
            world.DirArg),
        .Headline = name +
                    " is saved. Home shows a switch for each code that you teach it, and it "
                    "has none yet.",
    };
}

std::vector<cards::Integration> makeCards(const World& world) {
    return {{
        .ID = "broadlink",
        .Name = "Broadlink",
        .About = Format(
            "Broadlink RM remotes in the Home app as switches that send the codes you teach them, "
            "on your home network without the Broadlink cloud. Teach codes with the "
            "tarnwel-server broadlink learn{} command.",
            world.DirArg),
        .Icon = cards::Icon::Remote,
        .Local = true,
        .Drivers = {"broadlink"},
        .Address = "ip",
        .Fields =
            {
                {.Name = "ip",
                 .Label = "The device's IP address",
                 .Help = "Your router's list of devices shows it"},
                {.Name = "name",
                 .Label = "Name",
                 .Help = "The Broadlink app's name otherwise",
                 .Optional = true},
            },
        .Submit = [world](const Context& context, int, const cards::Submitted& form,
                          cards::Carried&) -> Result<cards::StepResult> {
            // The form has no field for sensors, so nullopt keeps what is saved for them.
            TRY(const auto saved,
                Link(context, world, form.Get("name"), form.Get("ip"), std::nullopt));
            return added(world, saved);
        },
        .Status = Accounts.Status(world, count,
                                  "Adding a device again updates its address and keeps its codes."),
    }};
}

Result<driver::Running> start(const driver::Env& env) {
    // A list that can't be read fails the whole start, and so does a single blaster whose client
    // can't be made.
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    for (const auto& config : saved) {
        TRY(auto client, NewClient(env, config));
        // The device is made in place inside running.Objects, because its switches hold its
        // address.
        auto& device = running.Objects.Make<Device>(env.Ctx.Time(), std::move(client), config,
                                                    env.IDs, env.Logf);
        const auto& accessories = device.Accessories();
        // Empty when there are neither codes nor sensors, or when the constructor left them all
        // out. Such a blaster is neither launched nor polled, and the loop goes on with the next
        // one.
        if (accessories.empty()) {
            env.Logf("broadlink: {} has no codes yet; teach one with broadlink learn{}",
                     config.NameOr(config.MAC), env.DirArg);
            continue;
        }
        driver::Launch(env, running, "broadlink", config.Label(), accessories, device);
    }
    return running;
}

cards::Account accountRow(const Config& config) {
    // Health has the same Label() that start passes to Launch, so the two should change together.
    // For a blaster without a name it contains the IP, while the row's own name falls back to the
    // MAC.
    return {.Kind = "Broadlink",
            .Name = config.NameOr(config.MAC),
            .Detail = config.IP,
            .Health = {config.Label()}};
}

driver::SavedEntry savedEntry(const Config& config) {
    return {.Ident = config.MAC, .Label = config.Label()};
}

void linked(const accounts::Lists& lists, discover::Ours& ours) {
    // A list that can't be read counts as empty here; start is where that error is returned.
    for (const auto& config : Accounts.In(lists).value_or(std::vector<Config>())) {
        ours.Have(net::MAC(config.MAC),
                  {.Brand = "Broadlink", .Name = config.Name, .Driver = "broadlink"});
    }
}

}  // namespace

driver::Driver Driver() {
    // MACs holds prefixes, the first three octets of hardware addresses. The hooks for accounts,
    // saved entries and linked devices read the lists they are handed, whereas the card's Status
    // goes through world.
    return {
        .Name = "broadlink",
        .Brand = "Broadlink",
        .MACs = {"1c:d1:d7", "24:df:a7", "34:8e:89", "a0:43:b0", "b4:43:0d", "e8:16:56", "e8:70:72",
                 "ec:0b:ae"},
        .Command = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
        .Linked = linked,
    };
}

}  // namespace tarnwel::broadlink
