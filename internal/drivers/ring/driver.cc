#include "internal/drivers/ring/driver.h"

#include <map>

#include "base/plural.h"
#include "base/text.h"
#include "internal/drivers/ring/account.h"
#include "internal/drivers/ring/home.h"
#include "internal/drivers/ring/inventory.h"

namespace tarnwel::ring {
namespace {

// The email of the account that shows a device, by the device's key. Two logins of one family see
// the same devices.
using Claims = std::map<std::string, std::string>;

// The items that are not hidden, nor shown by an earlier account.
std::vector<Item> claimItems(const SavedAccount& saved, Claims& claims, const Logf& logf) {
    std::vector<Item> items;
    for (const auto& item : saved.Items) {
        if (item.Hidden) continue;
        if (const auto [claim, isNew] = claims.emplace(item.Key(), saved.Email); isNew) {
            items.push_back(item);
        } else {
            logf(Format("ring {}: {} is also saved under {}; keeping that one", saved.Email,
                        item.Name, claim->second));
        }
    }
    return items;
}

void startAccount(const driver::Env& env, const SavedAccount& saved, Claims& claims,
                  driver::Running& running) {
    if (saved.Items.empty()) {
        env.Logf(Format("ring {}: no devices saved; run tarnwel-server ring devices", saved.Email));
        return;
    }
    auto items = claimItems(saved, claims, env.Logf);
    if (items.empty()) {
        env.Logf(Format("ring {}: every device is hidden from Home", saved.Email));
        return;
    }
    const auto client = SharedClient(env, saved.Email);
    if (!client) {
        env.Logf(Format("ring: couldn't resume the saved account: {}", client.error()));
        return;
    }
    LearnBatteries(env.Ctx, env, saved.Email, **client, items);

    auto& account = running.Devices.Make<Account>(env.Ctx, *client, items, env.IDs, env.Logf);
    const auto& accessories = account.Accessories();
    running.Accessories.insert(running.Accessories.end(), accessories.begin(), accessories.end());

    auto& health = env.Health.Add("ring", "Ring " + saved.Email, accessories);
    health.Go([&](const Context& context) {
        if (!account.Polls()) health.Ready();
        account.Run(context, health.Reporter());
    });
}

Result<driver::Running> start(const driver::Env& env) {
    TRY(const auto saved, Accounts.In(env.Accounts));
    driver::Running running;
    Claims claims;
    for (const auto& account : saved) startAccount(env, account, claims, running);
    return running;
}

driver::SavedCamera savedCamera(const Item& item) {
    return {.Key = item.Key(), .ID = item.ID, .Name = item.Name, .Doorbell = item.Doorbell};
}

std::vector<driver::SavedCamera> savedCameras(const accounts::Lists& lists) {
    std::vector<driver::SavedCamera> cameras;
    for (const auto& account : Accounts.In(lists).value_or(std::vector<SavedAccount>())) {
        for (const auto& item : account.Items) {
            if (item.IsCamera() && !item.Hidden) cameras.push_back(savedCamera(item));
        }
    }
    return cameras;
}

cards::Account accountRow(const SavedAccount& account) {
    return {.Kind = "Ring",
            .Name = account.Email,
            .Detail = Plural(account.Items.size(), "device", "devices")};
}

driver::SavedEntry savedEntry(const SavedAccount& account) {
    return {.Ident = account.Email,
            .Label = Format("Ring account {} ({} devices)", account.Email, account.Items.size())};
}

}  // namespace

driver::Driver Driver() {
    return {
        .Name = "ring",
        .Brand = "Ring",
        .MACs = {"90:48:6c", "9c:76:13", "a4:06:e9", "b0:09:da"},
        .Run = runCommand,
        .Start = start,
        .Integration = makeCards,
        .Accounts = [](const auto& lists) { return Accounts.Rows(lists, accountRow); },
        .Saved = [](const auto& lists) { return Accounts.Rows(lists, savedEntry); },
        .Devices = devicePages,
        .Cameras = savedCameras,
        .CamerasVerb = "devices",
    };
}

}  // namespace tarnwel::ring
