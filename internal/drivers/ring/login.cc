#include "internal/drivers/ring/login.h"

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
      cloud{*client, listing, logf, life, calls},
      failures(life.Time(), "ring cameras", logf) {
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
    calls.Join();
    client->SetLife(std::nullopt);  // the devices' pages may still use the client
}

Result<hap::AccessoryPtr> Login::add(const Item& item, hap::IDSource& ids) {
    auto builder = NewBuilder(ids, item);
    auto device = NewCloudDevice(builder, item, cloud);
    if (!device) return addToHub(item, ids);

    TRY(auto accessory, builder.Build());
    accessory->SetReachable(false);  // until the first poll
    cloudDevices[item.Key()] = {std::move(device), accessory};
    polls = true;
    return accessory;
}

Result<hap::AccessoryPtr> Login::addToHub(const Item& item, hap::IDSource& ids) {
    auto& at = sites[item.Location];
    if (!at.location) {
        at.location = std::make_unique<Location>(*client, item.Location, [&at] {
            for (const auto& device : at.devices) device->Update();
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
    std::list<Worker> workers;
    for (const auto& [id, at] : sites) {
        if (at.devices.empty()) continue;
        workers.emplace_back(context, "ring hub",
                             [this, &report, &location = *at.location](const auto& own) {
                                 location.Run(own, cloud.Logf, polls ? driver::Report() : report);
                             });
    }
    for (const auto& loop : sideLoops) workers.emplace_back(context, loop.name, loop.run);

    // Shows the state again after the report, because `report` marks all accessories as reachable
    // or all as unreachable.
    const auto reported = [&](const Result<void>& outcome) {
        report(outcome);
        show();
    };
    if (polls) {
        driver::Poller(context.Time(), pollPeriod)
            .Run(context, reported, [this](const Context& own) { return poll(own); });
    } else {
        (void)Signal().Wait(context);
    }
}

Result<void> Login::poll(const Context& context) {
    auto listed = listing.Poll(context);
    if (context.Ended()) return listed;
    listed ? failures.Well() : failures.Failed(listed.error());
    if (listed) {
        for (const auto& [key, one] : cloudDevices) one.device->Poll(context);
    }
    show();
    for (const auto& follower : followers) follower(*listing.Latest());
    return listed;
}

void Login::show() {
    for (const auto& [key, one] : cloudDevices) {
        one.accessory->SetReachable(one.device->Update());
    }
    for (const auto& [id, at] : sites) {
        for (const auto& device : at.devices) device->Update();
    }
}

}  // namespace tarnwel::ring
