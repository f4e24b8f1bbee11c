/*
 * Provides the console command that adds a board or lists the saved ones. The options are parsed
 * into strings, which the add verb hands to Link together with a password read from the console.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/ratgdo/account.h"
#include "internal/drivers/ratgdo/driver.h"

namespace tarnwel::ratgdo {
namespace {

using driver::Call;
using driver::World;

// Covers all of Link, which may ask the board several times.
constexpr auto addTimeout = std::chrono::seconds(20);

Result<void> add(const Call& call, const World& world, std::string_view host, std::string_view name,
                 const std::string& user) {
    // As an option, the password would show up in the shell's history. A failed read counts as
    // none.
    const auto password =
        call.Console.ReadSecretLine(call.Ctx, "web password (empty for none): ").value_or("");
    TRY(const auto saved, Link(Scope(call.Ctx, addTimeout), world, host, name, {user, password}));
    call.Say(Format("\nsaved {} at {}; restart the helper to bring it into Home", saved.Label(),
                    saved.Host));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}  {}  {}", account.Label(), account.Host, account.DeviceKey()));
}

}  // namespace

Result<void> runCommand(const Call& call) {
    // These must live until Run returns: the options are written through pointers, and the add
    // verb reads them by reference.
    std::string host;
    std::string name;
    std::string user;
    const driver::Command command{
        .Name = "ratgdo",
        .Options = {{"host", &host, "with add: the board's IP address"},
                    {"name", &name, "with add: its name in Home (default: Garage Door)"},
                    {"user", &user, "with add: the user name of its web page, if it has one"}},
        .Verbs =
            {
                {"add", [&](const World& world) { return add(call, world, host, name, user); }},
                driver::ListVerb(call, Accounts, show),
            },
        .NoVerb = "ratgdo add or ratgdo list",
    };
    return command.Run(call);
}

}  // namespace tarnwel::ratgdo
