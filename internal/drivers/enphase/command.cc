/*
 * Runs the enphase command, which adds a gateway or lists the saved ones. runCommand describes
 * options and verbs in a Command; its Run fills typed and calls add, which has Link save the
 * gateway, or the listing, which prints accounts with show.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/enphase/account.h"
#include "internal/drivers/enphase/driver.h"

namespace tarnwel::enphase {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(60);

Result<void> add(const Call& call, const World& world, Typed typed) {
    if (!typed.Email.empty()) {
        // Asked for at the console, since an option would leave the password in the shell's
        // history. The 60 seconds begin afterwards, so typing takes none of them.
        TRY(typed.Password, call.Console.ReadPassword(call.Ctx, "Enlighten password: "));
    }
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, typed));
    call.Say(Format("saved {} at {}; restart tarnwel-server -bridge to show it in Home",
                    saved.Label(), saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}", account.Label(), account.Host, account.DeviceKey()));
}

}  // namespace

Result<void> runCommand(const Call& call) {
    Typed typed;
    // The options point into typed and the add verb reads it by reference, so typed has to live
    // until Run returns.
    const driver::Command command{
        .Name = "enphase",
        .Options = {{"host", &typed.Host, "with add: the gateway's IP address"},
                    {"email", &typed.Email,
                     "with add: your Enlighten email, for firmware 7 and later"},
                    {"name", &typed.Name,
                     "with add: its name in Home (default: Enphase and its serial)"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, typed); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "enphase add or enphase list",
    };
    return command.Run(call);
}

}  // namespace tarnwel::enphase
