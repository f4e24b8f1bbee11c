#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "homekit/hap/accessory.h"
#include "matter/dm/node.h"

namespace tarnwel::matterbridge {

class valveTimes;
using clusterList = std::vector<std::shared_ptr<dm::Cluster>>;

// One write to HomeKit.
struct write {
    hap::CharacteristicPtr to;
    hap::Value value;
    std::string action;  // for the log: "turning on"
    // What Matter needs besides a copy when the driver doesn't take the value. May be missing.
    std::function<void()> putBack = {};
    // What the driver is to see as part of the same request. Only `to` is written.
    decltype(hap::Session::Request) with = {};
};

// What a Matter controller asked of one characteristic. Called when its turn comes; gives nothing
// when HomeKit shows it already.
using wish = std::function<std::optional<write>()>;

// Takes a wish. The lowest rank is written first, and a wish replaces a waiting one of its rank.
// Any thread may call it, also after the device is gone: then it does nothing.
using wishSink = std::function<void(int rank, wish)>;

// What is known of a device: nothing since the start, that it doesn't answer, or that it is there.
enum class presence : uint8_t { Unheard, Away, There };

// One HomeKit service as a Matter device: its clusters, and how values translate in both
// directions. It knows nothing of threads: its link makes one call at a time, those of wishes
// included.
class device {
public:
    virtual ~device() = default;

    virtual dm::DeviceType type() const = 0;
    virtual bool joinsGroups() const { return false; }

    // Gives the clusters, with callbacks that hand wishes to `want`. The clusters live longer than
    // the device, so a callback itself must not touch it: only its wish may.
    virtual clusterList connect(const wishSink& want) = 0;

    // Makes the clusters show what HomeKit does. For a device that is unheard that is made up: then
    // they show that nothing is known, where Matter can.
    virtual void copy(presence now) = 0;
    // A transition is under way, which `copy` leaves alone. This one may be asked at any time.
    virtual bool moving() const { return false; }
    virtual void wrote(const write&) {}  // the driver has taken it

    // Where a valve keeps its time over a restart, and under which key. Called before all others.
    virtual void keepTimeIn(valveTimes&, const std::string&) {}
};

// Each gives nothing for a service that lacks what it needs. `clock` must outlive the clusters.
std::unique_ptr<device> newDevice(const hap::Service& service, Clock& clock);  // of any type
std::unique_ptr<device> newPlug(const hap::Service& service, Clock& clock);
std::unique_ptr<device> newLight(const hap::Service& service, Clock& clock);
std::unique_ptr<device> newValve(const hap::Service& service, Clock& clock);
std::unique_ptr<device> newLock(const hap::Service& service, Clock& clock);
std::unique_ptr<device> newThermostat(const hap::Service& service, Clock& clock);

// What HomeKit wants of a characteristic, as a number; 0 when it has no value.
int64_t whole(const hap::Characteristic& characteristic);
double real(const hap::Characteristic& characteristic);

}  // namespace tarnwel::matterbridge
