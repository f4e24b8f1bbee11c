/*
 * Runs the lgwebos command, whose verbs add a TV or list the saved ones. The options fill one
 * Account, which add checks and passes to Link to be paired and saved.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/lgwebos/account.h"
#include "internal/drivers/lgwebos/driver.h"

namespace tarnwel::lgwebos {
namespace {

using driver::Call;
using driver::World;

constexpr Duration addTimeout = std::chrono::seconds(120);

Result<void> add(const Call& call, const World& world, const Account& typed) {
    if (typed.IP.empty() || typed.MAC.empty()) return Error("-ip and -mac are needed");
    call.Say("choose Accept on the TV's screen");
    // The limit covers the whole pairing, in which the prompt alone may take 60 seconds. The hint
    // is printed first because Link blocks until the prompt is answered.
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, typed));
    call.Say(Format("saved {}; restart tarnwel-server -bridge to show it in Home",
                    saved.NameOr("the TV")));
    return {};
}

// Tells only whether a key is saved, and doesn't print it.
void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}  {}", account.NameOr("LG TV"), account.IP, account.MAC,
                    account.Credentials.Key.empty() ? "not paired" : "paired"));
}

}  // namespace

Result<void> runCommand(const Call& call) {
    // The options point into this account and the add verb refers to it, so it must live until Run
    // has returned.
    Account typed;
    const driver::Command command{
        .Name = "lgwebos",
        .Options = {{"ip", &typed.IP, "with add: the TV's IP address"},
                    {"mac", &typed.MAC, "with add: the TV's MAC address, to turn it on"},
                    {"name", &typed.Name, "with add: the TV's name in Home"}},
        .Verbs = {{"add", [&](const World& world) { return add(call, world, typed); }},
                  driver::ListVerb(call, Accounts, show)},
        .NoVerb = "lgwebos add or lgwebos list",
        .Unknown =
            [](const auto& verb) { return "unknown command lgwebos " + verb + ": add, list"; },
    };
    return command.Run(call);
}

}  // namespace tarnwel::lgwebos
