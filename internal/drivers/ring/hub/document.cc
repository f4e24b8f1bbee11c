/*
 * Turns hub messages into one merged document per device, keyed by its zid. Handle sorts out lists
 * and updates and passes their elements to store, which flattens each one, merges it with what was
 * kept, checks the limits and decodes the result into a new LocDevice. Lists replace a document
 * and make it fresh, while updates only add to it. Age starts a new round by forgetting which hubs
 * have listed, but nothing here removes a document.
 */
#include "internal/drivers/ring/hub/document.h"

#include <algorithm>
#include <utility>

namespace tarnwel::ring {
namespace {

// "entry-delay" isn't one of them: there is still time to disarm.
constexpr std::string_view alarmStates[] = {
    "burglar-alarm",
    "fire-alarm",
    "co-alarm",
    "panic",
    "user-verified-burglar-alarm",
    "user-verified-co-or-fire-alarm",
    "burglar-accelerated-alarm",
    "fire-accelerated-alarm",
};

// Each generation of detectors reports it in a different field.
bool isSounding(const LocDevice& device, const std::string& type,
                const std::optional<LocDevice::Part>& part) {
    // A device of this very type is judged by its own status alone, even if a part says "active".
    // The component map is the last resort, used only without a part.
    if (device.DeviceType == type) return device.AlarmStatus == "active";
    if (part) return part->AlarmStatus == "active";
    const auto component = device.Components.find(type);
    return component != device.Components.end() && component->second.AlarmStatus == "active";
}

// Picks the fields of LocDevice out of {"general": {"v2": {…}}, "device": {"v1": {…}}}. Fields in
// "device" win.
json::Value flatten(const json::Value& element) {
    // The names come from Describe, so a field added there is also picked and kept here.
    static const auto wanted = json::Write(LocDevice());
    auto flat = json::Value::Object();
    for (const auto& field : wanted.Members()) {
        const auto* value = element["device"]["v1"].Find(field.Name);
        if (value == nullptr) value = element["general"]["v2"].Find(field.Name);
        if (value != nullptr) flat.Set(field.Name, *value);
    }
    return flat;
}

}  // namespace

bool LocDevice::SmokeAlarm() const { return isSounding(*this, "alarm.smoke", Smoke); }

bool LocDevice::COAlarm() const { return isSounding(*this, "alarm.co", CO); }

bool LocDevice::Triggered() const {
    return std::ranges::find(alarmStates, Alarm.State) != std::end(alarmStates);
}

void Describe(json::Fields& fields, LocDevice::Part& part) {
    fields("state", part.State);
    fields("alarmStatus", part.AlarmStatus);
    fields("faulted", part.Faulted);
}

void Describe(json::Fields& fields, LocDevice& device) {
    fields("zid", device.ZID);
    fields("name", device.Name);
    fields("deviceType", device.DeviceType);
    fields("status", device.Status);
    fields("parentZid", device.ParentZID);
    fields("tamperStatus", device.Tamper);
    fields("batteryLevel", device.Battery);
    fields("batteryStatus", device.BatteryStatus);

    fields("faulted", device.Faulted);
    fields("flood", device.Flood);
    fields("freeze", device.Freeze);
    fields("alarmStatus", device.AlarmStatus);
    fields("smoke", device.Smoke);
    fields("co", device.CO);
    fields("components", device.Components);
    fields("celsius", device.Celsius);
    fields("motionStatus", device.MotionStatus);
    fields("motionSensorEnabled", device.MotionEnabled);

    fields("mode", device.Mode);
    fields("alarmInfo", device.Alarm);
    fields("on", device.On);
    fields("level", device.Level);
    fields("locked", device.Locked);
    fields("valveState", device.ValveState);
    fields("setPoint", device.SetPoint);
    fields("setPointMin", device.SetPointMin);
    fields("setPointMax", device.SetPointMax);
}

Result<bool> Documents::Handle(const json::Value& frame) {
    if (frame.Is() != json::Kind::Object && !frame.IsNull()) {
        return Error("ring: the hub's message isn't a JSON object");
    }
    const auto& inner = frame["msg"];
    const auto& datatype = inner["datatype"].Text();
    // Must come before the filter below, which would return false and leave the socket open.
    if (datatype == "HubDisconnectionEventType") return Error("ring: hub disconnected");

    const bool isList = inner["msg"].Text() == "DeviceInfoDocGetList";
    const bool isUpdate =
        frame["channel"].Text() == "DataUpdate" && datatype == "DeviceInfoDocType";
    if (!isList && !isUpdate) return false;

    const auto& hub = inner["src"].Text();
    const auto& body = inner["body"];
    size_t stored = 0;
    for (const auto& element : body.Items()) {
        if (store(element, hub, isList)) stored++;
    }
    if (isList && body.Is() == json::Kind::List) {
        // One refused device makes the list incomplete: with 2 of 3 stored, HasListed is true but
        // WholeLists doesn't count the hub. An empty list is complete (0 == 0), though Handle then
        // returns false.
        lists[hub] = stored == body.Items().size();
        withoutList.erase(hub);
    } else if (stored > 0 && !hub.empty() && !lists.contains(hub)) {
        // Location::serve reads this set to ask such a hub for its list.
        withoutList.insert(hub);
    }
    return stored > 0;
}

// Returns false without touching the kept document if the element has no zid or breaks a limit.
bool Documents::store(const json::Value& element, const std::string& hub, bool isWhole) {
    const auto told = flatten(element);
    const auto& zid = told["zid"].Text();
    const auto before = byZID.find(zid);
    const bool isNew = before == byZID.end();
    // At the limit, known devices can still be updated.
    if (zid.empty() || (isNew && byZID.size() >= MaxDevices)) return false;

    // An update of {"zid", "faulted"} keeps the earlier "name"; a list without "name" drops it.
    auto fields = isNew || isWhole ? json::Value::Object() : before->second.fields;
    for (const auto& field : told.Members()) fields.Set(field.Name, field.Value);
    // Measured after merging, so that many small updates can't add up to more than 16384 bytes.
    if (json::Encode(fields).size() + hub.size() > MaxDocumentSize) return false;

    // A new object each time, because callers may still hold the previous one.
    auto device = std::make_shared<LocDevice>();
    (void)json::Read(fields, *device);  // a field of the wrong type stays empty
    device->Hub = hub.empty() && !isNew ? before->second.decoded->Hub : hub;
    // An update can't freshen an old document, whose other fields may be outdated. A new device
    // counts as fresh only if its hub has already listed.
    const bool isFresh = isWhole || (isNew ? lists.contains(hub) : before->second.isFresh);
    byZID[zid] = {std::move(fields), std::move(device), isFresh};
    return true;
}

// Old documents can still be found. Clearing the lists makes Location ask every hub again.
void Documents::Age() {
    for (auto& [zid, kept] : byZID) kept.isFresh = false;
    lists.clear();
    withoutList.clear();
}

bool Documents::IsFresh(const std::string& zid) const {
    const auto found = byZID.find(zid);
    return found != byZID.end() && found->second.isFresh;
}

size_t Documents::WholeLists() const {
    return static_cast<size_t>(
        std::ranges::count_if(lists, [](const auto& list) { return list.second; }));
}

LocDevicePtr Documents::Find(const std::string& zid) const {
    const auto found = byZID.find(zid);
    return found == byZID.end() ? nullptr : found->second.decoded;
}

std::vector<LocDevicePtr> Documents::All() const {
    std::vector<LocDevicePtr> all;
    all.reserve(byZID.size());
    for (const auto& [zid, kept] : byZID) all.push_back(kept.decoded);
    return all;
}

}  // namespace tarnwel::ring
