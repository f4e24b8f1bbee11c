/*
 * Runs the `xbox` command line, which adds a console or lists the saved ones. runCommand describes
 * the verbs and options to driver::Command, which fills `name` and `words` for the verb to use.
 * Adding goes through Link, so an ID or address that it refuses is never saved.
 */
#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/xbox/account.h"
#include "internal/drivers/xbox/driver.h"

namespace tarnwel::xbox {
namespace {

using driver::Call;
using driver::World;

constexpr const char* usage = "usage: tarnwel-server xbox add [-name NAME] ADDRESS LIVE-ID | list";

Result<void> add(const Call& call, const World& world, const Account& typed) {
    TRY(const auto saved, Link(world, typed));
    // Shows the saved record, so a name kept from earlier appears even if none was typed.
    call.Say(Format("saved {} at {}; restart the helper to show it in Home", saved.NameInHome(),
                    saved.Address));
    return {};
}

void show(const Call& call, const Account& account) {
    call.Say(Format("{}\t{}\t{}", account.ID, account.Address, account.NameInHome()));
}

}  // namespace

Result<void> runCommand(const Call& call) {
    std::string name;
    std::vector<std::string> words;
    const auto addTyped = [&](const World& world) {
        return add(call, world, {.ID = words[1], .Name = name, .Address = words[0]});
    };
    const driver::Command command{
        .Name = "xbox",
        .Options = {{"name", &name, "the name in Home"}},
        .Verbs = {{"add", addTyped}, driver::ListVerb(call, Accounts, show)},
        .NoVerb = usage,
        .Unknown = [](const auto&) { return usage; },
        .Rest = &words,
        .Check = [&](const std::string& verb) -> Result<void> {
            // addTyped indexes `words` without looking at its size, so this check has to come
            // before it.
            if (verb == "add" && words.size() != 2) return Error(usage);
            return {};
        },
    };
    return command.Run(call);
}

}  // namespace tarnwel::xbox
