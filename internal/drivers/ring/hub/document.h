#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/json/record.h"

// What the hubs of a location, an alarm's base station and a lighting bridge, say about their
// devices. This package shares the driver's namespace.
namespace tarnwel::ring {

// One device. What its document lacks, or has of another type, is empty.
struct LocDevice {
    // A part of a device; each uses one of the members.
    struct Part {
        std::string State;
        std::string AlarmStatus;
        bool Faulted = false;
    };

    std::string ZID;
    std::string Name;
    std::string DeviceType;  // "sensor.contact"
    std::string Status;
    std::string ParentZID;
    std::string Tamper;
    std::optional<double> Battery;  // percent
    std::string BatteryStatus;

    // Of sensors.
    bool Faulted = false;  // open, moved, wet
    std::optional<Part> Flood;
    Part Freeze;
    std::string AlarmStatus;
    std::optional<Part> Smoke;
    std::optional<Part> CO;
    std::map<std::string, Part> Components;
    std::optional<double> Celsius;
    std::string MotionStatus;
    std::optional<bool> MotionEnabled;

    // Of what can be controlled.
    std::string Mode;  // of the panel, or of a thermostat
    Part Alarm;
    bool On = false;
    std::optional<double> Level;  // 0 to 1
    std::string Locked;
    std::string ValveState;
    std::optional<double> SetPoint;
    std::optional<double> SetPointMin;
    std::optional<double> SetPointMax;

    std::string Hub;  // that last reported it

    bool SmokeAlarm() const;
    bool COAlarm() const;
    bool Triggered() const;  // of the panel: an alarm is going off
};

void Describe(json::Fields& fields, LocDevice::Part& part);
void Describe(json::Fields& fields, LocDevice& device);

using LocDevicePtr = std::shared_ptr<const LocDevice>;

// The devices of one location, kept up to date from the messages of its socket. Not for several
// threads; what it gives never changes.
class Documents {
public:
    static constexpr size_t MaxDevices = 1000;
    static constexpr size_t MaxDocumentSize = 16 << 10;  // of the fields that LocDevice has

    // Whether the message stored a document. A failure ends the socket's use.
    Result<bool> Handle(std::string_view message);

    // All that is known is old now, until its hub reports it again.
    void Age();

    LocDevicePtr Find(const std::string& zid) const;  // null when no hub has reported it
    bool IsFresh(const std::string& zid) const;
    bool HasListed(const std::string& hub) const { return lists.contains(hub); }
    size_t WholeLists() const;  // that lacked no device
    std::vector<LocDevicePtr> All() const;

private:
    struct document {
        json::Value fields;
        LocDevicePtr decoded;
        bool isFresh = true;
    };

    bool store(const json::Value& element, const std::string& hub, bool isWhole);

    std::map<std::string, document> byZID;
    std::map<std::string, bool> lists;  // whether they are whole, by hub
};

}  // namespace tarnwel::ring
