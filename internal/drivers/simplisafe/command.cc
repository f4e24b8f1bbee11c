#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/simplisafe/account.h"
#include "internal/drivers/simplisafe/driver.h"
#include "internal/drivers/simplisafe/sensor.h"

namespace tarnwel::simplisafe {
namespace {

using driver::Call;
using driver::World;

constexpr Duration linkTimeout = std::chrono::seconds(60);

std::string pastePrompt() {
    const auto callback = setting::Redirect.Get();
    return Format(
        "Then paste the {}:// address (it is in the list under Network, not in the console): ",
        callback.substr(0, callback.find(':')));
}

Result<void> add(const Call& call, const World& world, const std::string& control) {
    TRY(ControlMode(control));
    const auto signIn = StartSignIn();
    call.Say(
        Format("Open this in Chrome, Edge or Firefox on a computer. Press F12 (Cmd+Option+I on a "
               "Mac), choose Network, and sign in:\n\n{}\n",
               signIn.Address));
    TRY(const auto pasted, call.Console.ReadLine(call.Ctx, pastePrompt()));

    const SignedIn signedIn{.Pasted = pasted, .Verifier = signIn.Verifier, .Control = control};
    TRY(const auto saved, Link(Scope(call.Ctx, linkTimeout), world, signedIn,
                               [&](const std::string& line) { call.Say(line); }));
    call.Say(Format(
        "saved {} SimpliSafe systems ({}); restart tarnwel-server -bridge to show them in Home",
        saved.Systems.size(), saved.ControlWord()));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("user {} ({})", account.UserID, account.ControlWord()));
    for (const auto& system : account.Systems) {
        call.Say(Format("  {}  {}", OneLine(system.Name), OneLine(system.Serial)));
        for (const auto& sensor : system.Sensors) {
            call.Say(Format("    {}  {}  {}", sensor.Name.empty() ? "-" : OneLine(sensor.Name),
                            KindName(sensor.Type), OneLine(sensor.Serial)));
        }
    }
}

}  // namespace

Result<void> runCommand(const Call& call) {
    std::string control;
    const driver::Command command{
        .Name = "simplisafe",
        .Options = {{"control", &control,
                     "with add: what Home may do: control (default), arm-only or read-only"}},
        .Verbs = {{"add", [&](const World& world) { return add(call, world, control); }},
                  driver::ListVerb(call, Accounts, show)},
        .NoVerb = "simplisafe add or simplisafe list",
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command simplisafe {}: add, list", verb);
            },
    };
    return command.Run(call);
}

}  // namespace tarnwel::simplisafe
