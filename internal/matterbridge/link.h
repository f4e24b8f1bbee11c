#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <thread>

#include "base/late_work.h"
#include "base/lent.h"
#include "base/log.h"
#include "base/wait.h"
#include "internal/matterbridge/device.h"
#include "matter/cluster/basic_information.h"

namespace tarnwel::matterbridge {

// Keeps one device in step between HomeKit and Matter.
//
// HomeKit's state is the valid one, and a *copy* transfers it to the clusters. In the other
// direction, a cluster changes first and then reports the change. The report becomes a *wish*,
// which a writer thread sends to the driver as a HomeKit controller would. Three rules keep the two
// directions apart:
//
// 1. No copy while a wish waits or is being written: it would undo the command. The writer copies
//    afterwards, which also resets Matter if the driver refused or chose another value.
// 2. Commands and copies take turns. Otherwise a command could come between a copy's check for
//    wishes and its change of the cluster. So the endpoint gets each cluster behind a *gate* that
//    takes the turn. Reads need none.
// 3. A wish is written once, and only commands make wishes: reports during a copy are our own echo.
//    So the two sides never chase each other, however they round.
//
// The clusters' own timers (a timed off, a fade) don't pass the gate. A copy may overwrite their
// change just before they report it, but the wish contains the value and so still wins.
//
// Any thread may call it.
class link final : public hap::Watcher {
public:
    struct parts {
        uint16_t endpoint = 0;
        hap::AccessoryPtr accessory;
        hap::CharacteristicPtr main;  // the first that HomeKit can follow; it decides Reachable
        std::unique_ptr<matterbridge::device> device;
        std::shared_ptr<cluster::BridgedDeviceBasicInformation> information;
    };

    // Sets `wake` when copyIfStale should be called. `wake` must outlive the link.
    link(parts of, const Context& context, Signal& wake, Logf logf);
    ~link() override;

    clusterList connect();  // returns the device's clusters with HomeKit's values; call it once
    void follow();          // starts copying; call it when the endpoint is on the node
    void copyIfStale();
    void refuseCommands() { self.TakeBack(); }  // for good; waits for a running command
    void awaitWrites() { writer.Settle(); }

    void Changed() override;

    const parts of;

private:
    class gate;
    struct waiting {
        wish make;
        bool isEarlier = false;  // than the write in progress
    };
    struct job {
        matterbridge::write write;
        int rank = 0;
    };

    template <class Command>
    auto inTurn(const Command& command);
    void want(int rank, wish wanted);
    void copy() REQUIRES(turn);
    void writeWishes();
    std::optional<job> nextJob();
    Result<hap::Value> carry(const write& what) const;
    void finish(const job& done, bool refused);

    Signal& wake;
    const Logf logf;
    std::atomic<bool> stale = false;  // HomeKit has changed since the last copy

    // Held during every call of the device or its clusters, but never during a driver's call. The
    // clusters' callbacks and the values that a driver stores don't need it.
    Mutex turn;
    bool writing GUARDED_BY(turn) = false;
    std::atomic<std::thread::id> copier;  // the thread that is copying

    Mutex mutex;  // may be locked while `turn` is held; no calls are made under it
    std::map<int, waiting> wishes GUARDED_BY(mutex);  // by rank

    LateWork writer;
    Lent<link> self{*this};  // for the clusters and the accessory, which outlive the link
};

}  // namespace tarnwel::matterbridge
