/*
 * Runs the broadlink subcommand, which saves blasters and the codes they send. runCommand lets
 * driver::Command fill a request from the options and call one verb with it. The verb add goes to
 * Link, while learn and code first find a saved blaster with Pick and end in SaveCode. After
 * saving, these three tell the user to restart the bridge.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/broadlink/account.h"
#include "internal/drivers/broadlink/driver.h"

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
    std::set<std::string> given;
};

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
    // Tells an option that was left out from one set to false: without it, a blaster that is
    // already saved keeps its setting.
    if (asked.given.contains("sensors")) sensors = asked.sensors;
    // The limit is for all of Link, not for each exchange in it.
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
    TRY(auto code, namedCode(asked));
    // A wrong name or device fails here, before anyone is asked to press a button.
    TRY(const auto config, Pick(world, asked.device));
    TRY(auto client, NewClient(world, config));

    call.Say(Format("point the remote at {} and press the button", config.NameOr(config.IP)));
    TRY(const auto heard, client.Learn(Scope(call.Ctx, asked.wait), learnPollInterval));
    (asked.off ? code.Off : code.On) = Hex(heard);
    // The code has only the half just heard. Under a name that is already saved, SaveCode keeps
    // the other half, so one run for on and one with -off make a pair.
    TRY(SaveCode(world, config.MAC, code));
    printSaved(call, Format("{}'s {} code", code.Name, asked.off ? "off" : "on"));
    return {};
}

Result<void> enter(const Call& call, const World& world, const request& asked) {
    TRY(auto code, namedCode(asked));
    TRY(const auto config, Pick(world, asked.device));
    code.On = Trim(asked.onCode);
    code.Off = Trim(asked.offCode);
    if (code.On.empty() && code.Off.empty()) {
        return Error("give the code with -on (and -off-code for an on/off pair)");
    }
    // Only checks the text, which is saved as it was typed, less the spaces around it. An empty
    // half is skipped, since it leaves a saved half alone.
    if (!code.On.empty()) TRY(ParseCode(code.On));
    if (!code.Off.empty()) TRY(ParseCode(code.Off));
    TRY(SaveCode(world, config.MAC, code));
    printSaved(call, code.Name);
    return {};
}

void show(const Call& call, const Config& config) {
    call.Say(Format("{}  {}  {}", config.NameOr("Broadlink"), config.IP, config.MAC));
    for (const auto& code : config.Codes) {
        call.Say(Format("  {} ({})", code.Name, code.Off.empty() ? "button" : "on/off"));
    }
}

}  // namespace

Result<void> runCommand(const Call& call) {
    // The options point into this request and the lambdas refer to it, so it must outlive Run. The
    // verbs read it once the options are filled in.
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

}  // namespace tarnwel::broadlink
