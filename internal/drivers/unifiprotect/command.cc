/*
 * Runs the terminal commands that add a console and list the saved ones. runCommand describes the
 * options and verbs, and command.Run fills in typed before the chosen verb uses it. The add verb
 * checks the options, asks for the password and leaves the rest to Link, whose progress it prints.
 */
#include "internal/driver/kit/command.h"

#include "base/plural.h"
#include "base/text.h"
#include "internal/drivers/unifiprotect/account.h"
#include "internal/drivers/unifiprotect/driver.h"

namespace tarnwel::unifiprotect {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(60);

Result<void> add(const Call& call, const World& world, Access typed) {
    if (typed.Address.empty() || typed.Username.empty()) {
        return Error("-address and -username are needed");
    }
    // Asking for the password keeps it out of the shell's history and the process list.
    TRY(typed.Password, call.Console.ReadPassword(call.Ctx, "Console password: "));
    // The 60 seconds start here, after the password has been typed, so slow typing doesn't use
    // them up.
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, typed,
                               [&](const std::string& line) { call.Say(line); }));
    call.Say(Format("saved {} on {}; restart tarnwel-server -bridge to show them in Home",
                    Plural(saved.Cameras.size(), "camera", "cameras"), saved.Address));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{} ({}, user {})", account.Label(), account.Address, account.Username));
    for (const auto& camera : account.Cameras) {
        call.Say(Format("  {}  {}  {}  {}", camera.Name, camera.Kind(), camera.Model, camera.ID));
    }
}

}  // namespace

Result<void> runCommand(const Call& call) {
    // The options point to this and the add verb refers to it, so it must outlive command.Run.
    Access typed;
    const driver::Command command{
        .Name = "unifiprotect",
        .Options = {{"address", &typed.Address,
                     "with add: the UniFi OS console's address, such as 192.168.1.1"},
                    {"username", &typed.Username, "with add: a local user of the console"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, typed); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "unifiprotect add or unifiprotect list",
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command unifiprotect {}: add, list", verb);
            },
    };
    return command.Run(call);
}

}  // namespace tarnwel::unifiprotect
