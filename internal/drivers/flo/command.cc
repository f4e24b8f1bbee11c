#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/flo/account.h"
#include "internal/drivers/flo/driver.h"

namespace tarnwel::flo {
namespace {

using driver::Call;
using driver::World;

constexpr auto addTimeout = std::chrono::seconds(60);

Result<void> add(const Call& call, const World& world, std::string_view email,
                 std::string_view mode) {
    if (email.empty()) return Error("-email is needed");
    TRY(ValveMode(mode));
    TRY(const auto password, call.Console.ReadPassword(call.Ctx, "Moen Flo password: "));
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, email, password, mode,
                               [&](const std::string& line) { call.Say(line); }));
    call.Say(
        Format("saved {} Flo devices (shutoff valve: {}); restart tarnwel-server -bridge to "
               "show them in Home",
               saved.Devices.size(), saved.Mode()));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{} (valve {})", account.Email, account.Mode()));
    for (const auto& device : account.Devices) {
        call.Say(Format("  {}  {}  {}  {}", device.Name, KindText(device.Kind()), device.Model,
                        device.ID));
    }
}

}  // namespace

Result<void> runCommand(const Call& call) {
    std::string email;
    std::string mode;
    const driver::Command command{
        .Name = "flo",
        .Options = {{"email", &email, "with add: the Moen Flo account's email"},
                    {"valve", &mode,
                     "with add: what Home may do to a shutoff: close-only (default), control (open "
                     "and close) or read-only"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, email, mode); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "flo add or flo list",
        .Unknown =
            [](const std::string& verb) {
                return Format("unknown command flo {}: add, list", verb);
            },
    };
    return command.Run(call);
}

}  // namespace tarnwel::flo
