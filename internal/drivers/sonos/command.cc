/*
 * Provides the "sonos" command with two verbs: one links a household through the address of any of
 * its speakers, the other lists the saved players. Linking has a time limit, and its result is
 * announced only if it succeeds.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/sonos/account.h"
#include "internal/drivers/sonos/driver.h"

namespace tarnwel::sonos {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(30);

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

}  // namespace

Result<void> runCommand(const Call& call) {
    // The command fills this in through the pointer below, and the "add" verb reads it by
    // reference when it runs, so it must outlive Run.
    std::string host;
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

}  // namespace tarnwel::sonos
