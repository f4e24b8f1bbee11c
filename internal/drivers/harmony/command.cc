#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/harmony/account.h"
#include "internal/drivers/harmony/driver.h"

namespace tarnwel::harmony {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(30);

Result<void> add(const Call& call, const World& world, std::string_view host,
                 std::string_view name) {
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host, name));
    call.Say(Format("saved {} at {} with {} activities; restart the helper to bring it into Home",
                    saved.Label(), saved.Host, saved.ActivityCount()));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}  {} activities", account.Label(), account.Host, account.DeviceKey(),
                    account.ActivityCount()));
}

}  // namespace

Result<void> runCommand(const Call& call) {
    std::string host;
    std::string name;
    const driver::Command command{
        .Name = "harmony",
        .Options =
            {
                {"host", &host, "with add: the hub's IP address"},
                {"name", &name, "with add: its name in Home (default: Harmony Hub)"},
            },
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, host, name); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "harmony add or harmony list",
    };
    return command.Run(call);
}

}  // namespace tarnwel::harmony
