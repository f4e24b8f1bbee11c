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
// HomeKit is the truth, and a *copy* makes the clusters show it. The other way round, a cluster
// changes first and tells afterwards; what it tells becomes a *wish*, which a writer thread carries
// to the driver as a HomeKit controller would. Three rules keep the two directions apart:
//
// 1. No copy while a wish waits or is being written: it would undo the command. The writer copies
//    when it is done, which also puts Matter back if the driver refused or chose another value.
// 2. Commands and copies take turns. Else a command could slip in between a copy's look at the
//    wishes and its setting of the cluster. The endpoint therefore gets each cluster behind a
//    *gate* that takes the turn. Reads need none.
// 3. A wish is written once, and only commands make wishes: what a cluster tells during a copy is
//    our own echo. So the two sides never chase each other, however they round.
//
// The clusters' own timers (a timed off, a fade) pass no gate. A copy may overwrite their change in
// the instant before they tell of it, but the wish carries the value and so still wins.
//
// Any thread may call it.
class link final : public hap::Watcher {
public:
    struct parts {
        uint16_t endpoint = 0;
        hap::AccessoryPtr accessory;
        hap::CharacteristicPtr fault;  // may be missing
        std::unique_ptr<matterbridge::device> device;
        std::shared_ptr<cluster::BridgedDeviceBasicInformation> information;
    };

    // Sets `wake` when somebody should call copyIfStale; that must outlive the link.
    link(parts of, const Context& context, Signal& wake, Logf logf);
    ~link() override;

    clusterList connect();  // gives the device's clusters, showing HomeKit's values; once
    void follow();          // from now on; for when the endpoint has joined the node
    void copyIfStale();
    void refuseCommands() { self.TakeBack(); }  // for good; waits for one in progress
    void awaitWrites() { writer.Settle(); }

    void Changed() override;

private:
    class gate;
    struct waiting {
        wish make;
        uint64_t serial = 0;
    };
    struct job {
        matterbridge::write write;
        int rank = 0;
        uint64_t lastSerial = 0;  // of the wishes that were there when it began
    };

    template <class Command>
    auto inTurn(const Command& command);
    void want(int rank, wish wanted);
    void copy() REQUIRES(turn);
    void lookForDevice() REQUIRES(turn);
    void checkTransition();
    void writeWishes();
    std::optional<job> nextJob();
    Result<void> carry(const write& what) const;
    void finish(const job& done, bool refused);

    const parts of;
    Signal& wake;
    const Logf logf;
    std::atomic<bool> stale = false;  // HomeKit has changed since the last copy

    // Held over every call of the device or into its clusters, never over one of a driver. Neither
    // the clusters' callbacks nor a driver's stores take it.
    Mutex turn;
    bool writing GUARDED_BY(turn) = false;
    presence seen GUARDED_BY(turn) = presence::Unheard;
    std::atomic<std::thread::id> copier;  // the thread that is in a copy

    Mutex mutex;  // may be taken under `turn`; nothing is called under it
    std::map<int, waiting> wishes GUARDED_BY(mutex);  // by rank
    uint64_t lastSerial GUARDED_BY(mutex) = 0;

    Timer afterTransition;
    LateWork writer;
    Lent<link> self{*this};  // for the clusters and the accessory, which live longer
};

}  // namespace tarnwel::matterbridge
