/*
 * Polls the cloud's listing and publishes it as snapshots that don't change afterwards. Poll
 * copies the latest one, updates the copy without the lock and swaps it in, so a reader can go on
 * using the snapshot it got from Latest. AwaitCamera sleeps until a swap brings its camera.
 */
#include "internal/drivers/ring/listing.h"

#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "homekit/hap/accessory.h"
#include "internal/drivers/ring/cloud/api.h"

namespace tarnwel::ring {
namespace {

template <class Record>
void keep(const std::vector<Record>& listed, const std::set<int64_t>& wanted,
          std::map<int64_t, Record>& kept) {
    for (const auto& record : listed) {
        if (wanted.contains(record.ID)) kept[record.ID] = record;
    }
}

}  // namespace

Listing::Listing(Client& client, const std::vector<Item>& items, Logf logf)
    : client(client), logf(std::move(logf)) {
    for (const auto& item : items) {
        // A hub device's ID that isn't a number is left out.
        if (const auto id = item.Number()) wanted.insert(*id);
    }
}

Result<void> Listing::Poll(const Context& context) {
    const auto devices = RingDevices(context, client);
    auto next = std::make_shared<Polled>(*Latest());
    if (devices) {
        const auto cameras = devices->Cameras();
        keep(cameras, wanted, next->Cameras);
        keep(devices->Intercoms(), wanted, next->Intercoms);
        keep(devices->Chimes, wanted, next->Chimes);
        logHealth(cameras);
    }
    missed = devices ? 0 : missed + 1;
    // A failure can keep Online true but can't make it true, so it stays false until the first
    // success.
    next->Online = devices || (next->Online && missed < hap::MissedUntilAway);

    const MutexLock lock(mutex);
    // A failed poll is published too, because Online may have changed.
    latest = std::move(next);
    changed.NotifyAll();
    if (!devices) return devices.error();
    return {};
}

void Listing::logHealth(const std::vector<Camera>& cameras) {
    // Only listed cameras are carried over, so one that disappears and returns is logged afresh.
    auto before = std::exchange(loggedHealth, {});
    for (const auto& camera : cameras) {
        const auto health = camera.HealthOf();
        const auto summary = health.Summary();
        auto& logged = before[camera.ID];
        if (!summary.empty() && health.Key() != logged) {
            logged = health.Key();
            logf("ring camera {} ({}): {}", OneLine(camera.Description), camera.ID, summary);
        }
        loggedHealth[camera.ID] = logged;
    }
}

std::shared_ptr<const Polled> Listing::Latest() const {
    const MutexLock lock(mutex);
    return latest;
}

Result<Camera> Listing::AwaitCamera(const Context& context, int64_t id) const {
    const MutexLock lock(mutex);
    const auto isKnown = [&]() REQUIRES(mutex) {
        return latest->Online && latest->Cameras.contains(id);
    };
    if (!changed.Wait(context, mutex, isKnown)) return context.Cause();
    // The lock is still held and isKnown was just true, so at() finds the camera.
    return latest->Cameras.at(id);
}

}  // namespace tarnwel::ring
