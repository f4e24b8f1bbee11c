/*
 * Turns an account's items into accessories and keeps them current. The constructor sorts the
 * items: cameras only ask for polls, items for which NewCloudDevice makes a device are polled
 * through the cloud, and the rest go to the hub of their location. Run gives each location with
 * devices a worker, starts the side loops, and then polls every 20 seconds, or just waits if no
 * item needs polls. The maps and lists are read without a lock, so they must be complete before
 * Run.
 */
#include "internal/drivers/ring/login.h"

#include <algorithm>
#include <list>
#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "base/worker.h"

namespace tarnwel::ring {
namespace {

constexpr auto pollPeriod = std::chrono::seconds(20);

}  // namespace

Login::Login(const Context& context, std::shared_ptr<ring::Client> signedIn,
             const std::vector<Item>& items, hap::IDSource& ids, const Logf& logf)
    : life(context),
      client(std::move(signedIn)),
      listing(*client, items, logf),
      cloud{*client, listing, logf, life, calls} {
    client->SetLife(life);
    for (const auto& item : items) {
        if (item.IsCamera()) {
            polls = true;
        } else if (const auto added = add(item, ids)) {
            accessories.push_back(*added);
        } else {
            logf("ring {}: {}", item.Name, added.error());
        }
    }
}

Login::~Login() {
    life.Cancel();
    // Joined here, because members declared after `calls`, such as the devices, would otherwise be
    // destroyed while calls still run.
    calls.Join();
    client->SetLife(std::nullopt);  // the devices' pages may still use the client
}

Result<hap::AccessoryPtr> Login::add(const Item& item, hap::IDSource& ids) {
    auto builder = NewBuilder(ids, item);
    auto device = NewCloudDevice(builder, item, cloud);
    if (!device) return addToHub(item, ids);

    TRY(auto accessory, builder.Build());
    accessory->Await();
    cloudDevices[item.Key()] = {std::move(device), accessory, item.Name};
    polls = true;
    return accessory;
}

Result<hap::AccessoryPtr> Login::addToHub(const Item& item, hap::IDSource& ids) {
    // The callbacks below keep this reference. A std::map leaves its elements in place when others
    // are added, so it stays valid.
    auto& at = sites[item.Location];
    if (!at.location) {
        at.location = std::make_unique<Location>(
            *client, item.Location,
            [&at] {
                for (const auto& device : at.devices) device->Update();
            },
            [&at] {
                // Missed must be called on every device, since it counts the miss too; any_of
                // would stop at the first true.
                return std::ranges::count_if(
                           at.devices, [](const auto& device) { return device->Missed(); }) > 0;
            });
    }
    TRY(auto device, HubDevice::New(item, *at.location, ids, life, cloud.Logf));
    return at.devices.emplace_back(std::move(device))->Accessory();
}

void Login::Follow(std::function<void(const Polled&)> follower) {
    followers.push_back(std::move(follower));
}

void Login::RunBeside(std::string name, std::function<void(const Context&)> loop) {
    sideLoops.push_back({std::move(name), std::move(loop)});
}

bool Login::PressBell(int64_t id) {
    const auto found =
        cloudDevices.find(Item{.Kind = kind::Intercom, .ID = std::to_string(id)}.Key());
    return found != cloudDevices.end() && found->second.device->PressBell();
}

void Login::Run(const Context& context, const driver::Report& report) {
    const auto isThere = [](const hap::AccessoryPtr& accessory) {
        return accessory->Presence() == hap::Presence::There;
    };
    const auto reportHub = [&](const Result<void>& outcome) {
        // With one hub down and a lock of another home There, the failure is withheld; a success
        // is passed on regardless.
        const bool anotherAnswers = !outcome && std::ranges::any_of(accessories, isThere);
        if (!anotherAnswers) report(outcome);
    };
    std::list<Worker> workers;
    for (const auto& [id, at] : sites) {
        // A location stays in the map even if none of its devices could be made.
        if (at.devices.empty()) continue;
        workers.emplace_back(
            context, "ring hub", [&, &location = *at.location](const Context& own) {
                location.Run(own, cloud.Logf, polls ? driver::Report() : reportHub);
            });
    }
    for (const auto& loop : sideLoops) workers.emplace_back(context, loop.name, loop.run);

    if (polls) {
        driver::Poller(context.Time(), pollPeriod).Run(context, report, [this](const Context& own) {
            return poll(own);
        });
    } else {
        (void)Signal().Wait(context);
    }
}

Result<void> Login::poll(const Context& context) {
    auto listed = listing.Poll(context);
    // A poll cut short by the stop must not count as a miss.
    if (context.Ended()) return listed;
    client->Outage.Note(listed.has_value(), context.Time().Now().Mono);
    for (const auto& [key, one] : cloudDevices) {
        // Without a listing the devices aren't asked; its error becomes the outcome for each of
        // them.
        const auto polled = listed ? one.device->Poll(context) : listed;
        if (context.Ended()) return listed;
        if (!polled) {
            const bool isAway = one.accessory->Missed();
            // If the listing failed, the returned error already tells of it, so it isn't logged
            // again for each device.
            if (isAway && listed) cloud.Logf("ring {}: {}", one.name, polled.error());
        } else {
            one.device->Update() ? one.accessory->Answered() : one.accessory->Lost();
        }
    }
    for (const auto& follower : followers) follower(*listing.Latest());
    return listed;
}

}  // namespace tarnwel::ring
