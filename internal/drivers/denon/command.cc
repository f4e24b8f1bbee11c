/*
 * Gives the command line a verb that saves a receiver through Link and one that lists the saved
 * receivers. The verbs are closures over the call, so they are valid only while runCommand runs.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/denon/account.h"
#include "internal/drivers/denon/driver.h"

namespace tarnwel::denon {
namespace {

using driver::Call;
using driver::World;

// Bounds all of Link's attempts together, each of which also has a shorter limit of its own.
constexpr Duration addTimeout = std::chrono::seconds(20);

Result<void> add(const Call& call, const World& world, std::string_view host,
                 std::string_view name) {
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host, name));
    call.Say(Format("saved {} at {}; restart the helper to bring it into Home", saved.Label(),
                    saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}", account.Label(), account.Host, account.DeviceKey()));
}

}  // namespace

Result<void> runCommand(const Call& call) {
    // Run fills both strings through the pointers below, and add reads them by reference
    // afterwards, so they must outlive the command.
    std::string host;
    std::string name;
    const driver::Command command{
        .Name = "denon",
        .Options = {{"host", &host, "with add: the receiver's IP address"},
                    {"name", &name, "with add: its name in Home (default: brand and model)"}},
        .Verbs = {{"add", [&](const World& world) { return add(call, world, host, name); }},
                  driver::ListVerb(call, Accounts, show)},
        .NoVerb = "denon add or denon list",
    };
    return command.Run(call);
}

}  // namespace tarnwel::denon
