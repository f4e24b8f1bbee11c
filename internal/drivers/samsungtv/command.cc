#include "internal/driver/kit/command.h"

#include "base/text.h"
#include "internal/drivers/samsungtv/account.h"
#include "internal/drivers/samsungtv/driver.h"

namespace tarnwel::samsungtv {
namespace {

using driver::Call;
using driver::World;

constexpr const char* usage =
    "usage: tarnwel-server samsungtv add [-dir d] [-name n] <ip> <mac> | list [-dir d]";

Result<void> add(const Call& call, const World& world, const Account& typed) {
    TRY(const auto saved, Link(world, typed));
    call.Say(Format("saved {}; choose Allow on the TV if it asks", saved.Label()));
    if (const auto allowed = RemoteOf(world, saved).Knock(call.Ctx); !allowed) {
        call.Say(Format("the TV didn't answer ({}); it will ask the first time Home uses it",
                        allowed.error()));
    }
    return {};
}

Result<void> list(const Call& call, const World& world) {
    TRY(const auto lists, world.File.Load());
    for (const auto& account : Accounts.In(lists).value_or(std::vector<Account>())) {
        call.Say(Format("{}\t{}\t{}", account.Label(), account.IP, account.MAC));
    }
    return {};
}

}  // namespace

Result<void> runCommand(const Call& call) {
    std::string name;
    std::vector<std::string> words;
    const auto addTyped = [&](const World& world) {
        return add(call, world, {.Name = name, .IP = words[0], .MAC = words[1]});
    };
    const driver::Command command{
        .Name = "samsungtv",
        .Options = {{"name", &name, "the TV's name in Home"}},
        .Verbs = {{"add", addTyped},
                  {"list", [&](const World& world) { return list(call, world); },
                   driver::ReadOnly}},
        .NoVerb = usage,
        .Unknown = [](const auto&) { return usage; },
        .Rest = &words,
        .Check = [&](const std::string& verb) -> Result<void> {
            if (words.size() != (verb == "add" ? 2 : 0)) return Error(usage);
            return {};
        },
    };
    return command.Run(call);
}

}  // namespace tarnwel::samsungtv
