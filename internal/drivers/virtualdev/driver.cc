#include "internal/drivers/virtualdev/driver.h"

#include "base/text.h"
#include "internal/driver/kit/saved_entries.h"
#include "internal/drivers/virtualdev/device.h"

namespace tarnwel::virtualdev {
namespace {

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    auto& states = running.Devices.Make<States>(env.Dir, env.Logf);
    if (const auto loaded = states.Load(saved); !loaded) {
        env.Logf("virtual devices: {}; they start off", loaded.error());
    }
    for (const auto& account : saved) {
        const Persistence persistence{
            .Save = [&states, id = account.ID](const State& to) { return states.Save(id, to); },
            .Restore = states.Of(account.ID),
        };
        if (auto device = Device::New(env.Ctx, account, persistence, env.IDs, env.Logf)) {
            running.Accessories.push_back(running.Devices.Keep(*std::move(device)).Accessory());
        } else {
            env.Logf("{}; {} skipped", device.error(), Quote(account.Name));
        }
    }
    return running;
}

driver::SavedEntry savedEntry(const Account& account) {
    const auto kind = account.Kind.empty() ? "device" : account.Kind;
    return {.Ident = account.ID, .Label = Format("{} (virtual {})", account.Name, kind)};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "virtual",
        .Brand = "Tarnwel",
        .Vendor = "",
        .Start = start,
        .Integration = makeCards,
        .Saved = [](const auto& lists) { return driver::Entries(Accounts, lists, savedEntry); },
    };
}

}  // namespace tarnwel::virtualdev
