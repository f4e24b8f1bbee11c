#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "platform/json/record.h"

// The device documents of a location's hubs, which are alarm base stations and lighting bridges.
// This package shares the driver's namespace.
namespace tarnwel::ring {

// One device. Fields that its document lacks, or that have the wrong type, are empty.
struct LocDevice {
    // A part of a device. Each part uses one of the members.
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

    // For sensors.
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

    // For devices that Home can control.
    std::string Mode;  // of the panel, or of a thermostat
    Part Alarm;
    bool On = false;
    std::optional<double> Level;  // 0 to 1
    std::string Locked;
    std::string ValveState;
    std::optional<double> SetPoint;
    std::optional<double> SetPointMin;
    std::optional<double> SetPointMax;

    std::string Hub;  // the last one to report the device

    bool SmokeAlarm() const;
    bool COAlarm() const;
    bool Triggered() const;  // for the panel: an alarm is sounding
};

void Describe(json::Fields& fields, LocDevice::Part& part);
void Describe(json::Fields& fields, LocDevice& device);

using LocDevicePtr = std::shared_ptr<const LocDevice>;

// The devices of one location, updated from the messages of its socket. Not thread-safe, but the
// returned documents never change.
class Documents {
public:
    static constexpr size_t MaxDevices = 1000;
    static constexpr size_t MaxDocumentSize = 16 << 10;  // counting only the fields of LocDevice

    // Returns whether the message stored a document. After a failure, close the socket.
    Result<bool> Handle(const json::Value& frame);

    // Marks all documents as old until their hub lists them again: an update has only some fields.
    void Age();
    // Hubs that have reported devices on this socket, but not their list yet.
    const std::set<std::string>& WithoutList() const { return withoutList; }

    LocDevicePtr Find(const std::string& zid) const;  // null if no hub has reported it
    bool IsFresh(const std::string& zid) const;
    bool HasListed(const std::string& hub) const { return lists.contains(hub); }
    size_t WholeLists() const;  // hubs whose list was complete
    std::vector<LocDevicePtr> All() const;

private:
    struct document {
        json::Value fields;
        LocDevicePtr decoded;
        bool isFresh = true;
    };

    bool store(const json::Value& element, const std::string& hub, bool isWhole);

    std::map<std::string, document> byZID;
    std::map<std::string, bool> lists;  // whether each hub's list is complete
    std::set<std::string> withoutList;
};

}  // namespace tarnwel::ring
