#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "homekit/hap/accessory.h"
#include "internal/matterbridge/time_limits.h"
#include "matter/dm/node.h"

namespace tarnwel::matterbridge {

using clusterList = std::vector<std::shared_ptr<dm::Cluster>>;

// One write to HomeKit.
struct write {
    hap::CharacteristicPtr to;
    hap::Value value;
    std::string action;  // for the log: "turning on"
    // Called if the driver has refused the value or taken another, for what a copy wouldn't reset
    // in Matter. May be missing.
    std::function<void(bool refused)> putBack = {};
    // Other values that the driver sees in the same request. Only `to` is written.
    decltype(hap::Session::Request) with = {};
};

// A Matter controller's request for one characteristic. It is called when its turn comes, and
// returns nothing if there is nothing to write. That HomeKit already shows a value is no reason to
// ignore a command: the device may not have spoken yet, or have changed since.
using wish = std::function<std::optional<write>()>;

// Accepts a wish. The lowest rank is written first, and a new wish replaces a waiting one of the
// same rank. Any thread may call it. After the device is gone it does nothing.
using wishSink = std::function<void(int rank, wish)>;

// One HomeKit service as a Matter device: its clusters, and the conversion of values in both
// directions. It needs no locks: its link makes one call at a time, including calls of wishes.
class device {
public:
    virtual ~device() = default;

    virtual dm::DeviceType type() const = 0;
    virtual bool joinsGroups() const { return false; }

    // Returns the clusters. Their callbacks pass wishes to `want`. The clusters outlive the device,
    // so a callback must not use the device; its wish may.
    virtual clusterList connect(const wishSink& want) = 0;

    // Copies HomeKit's state to the clusters, but leaves a running fade alone.
    virtual void copy() = 0;
    virtual void wrote(const write&) {}  // the driver has accepted it

    // Both are set before `connect`.
    std::string key;               // of all that is saved about the device
    timeLimits* limits = nullptr;  // where it saves its own
};

// Each returns null if the service lacks a needed characteristic. `clock` must outlive the
// clusters.
std::unique_ptr<device> newDevice(const hap::Service& service, Clock& clock);    // of any type
std::unique_ptr<device> newSwitched(const hap::Service& service, Clock& clock);  // plug or light
std::unique_ptr<device> newValve(const hap::Service& service, Clock& clock);
std::unique_ptr<device> newLock(const hap::Service& service, Clock& clock);
std::unique_ptr<device> newThermostat(const hap::Service& service, Clock& clock);

// The characteristic's value as a number, or 0 without a value.
int64_t whole(const hap::Characteristic& characteristic);
double real(const hap::Characteristic& characteristic);

}  // namespace tarnwel::matterbridge
