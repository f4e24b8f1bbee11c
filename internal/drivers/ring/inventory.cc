/*
 * Builds the account's device list from the cloud's listing, the hubs at each location and the
 * locations' modes. Discover collects the items it finds together with gaps, which mark the kinds
 * and places whose answers were missing or partial. keepWhatWasKnown then merges this with the
 * saved items and uses the gaps to decide which of those not found may stay. SaveInventory
 * finishes the requests before it changes the account, so a failed discovery leaves the saved list
 * as it was. LearnBatteries is a lighter pass that only settles whether cameras have a battery.
 */
#include "internal/drivers/ring/inventory.h"

#include <algorithm>
#include <map>
#include <utility>

#include "base/text.h"
#include "base/utf8.h"
#include "internal/drivers/ring/cloud/api.h"
#include "internal/drivers/ring/hub/location.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;

constexpr auto hubTimeout = 30s;
constexpr auto otherHubsTime = 10s;  // after a location's first hub has answered
constexpr auto lateListsTime = 2s;   // after the last one
constexpr auto batteriesTimeout = 20s;

// These types must match exactly. KindOf deals with the bare "sensor" type and the "lock." prefix
// before it looks here, and a type that isn't listed gets no kind and so never becomes an item.
constexpr std::pair<std::string_view, std::string_view> kindsByType[] = {
    {"security-panel", "security-panel"},
    {"sensor.contact", "contact"},
    {"sensor.zone", "contact"},
    {"sensor.tilt", "contact"},
    {"sensor.glassbreak", "contact"},
    {"sensor.motion", "motion"},
    {"motion-sensor.beams", "motion"},
    {"sensor.water", "flood"},
    {"sensor.flood-freeze", "flood"},
    {"sensor.freeze", "freeze"},
    {"sensor.temperature", "temperature"},
    {"alarm.smoke", "smoke"},
    {"alarm.co", "co"},
    {"listener.smoke-co", "smoke-co"},
    {"comp.bluejay.sensor_bluejay_wsc", "smoke-co"},
    {"switch", "switch"},
    {"switch.multilevel", "dimmer"},
    {"switch.multilevel.bulb", "dimmer"},
    {"switch.beams", "beam"},
    {"switch.transformer.beams", "beam"},
    {"switch.multilevel.beams", "beam-dimmer"},
    {"valve.water", "valve"},
    {"temperature-control.thermostat", "thermostat"},
    {"lock", "lock"},
};

bool isBlank(std::string_view name) { return TrimUtf8(name).empty(); }

// Makes an item from a camera, an intercom or a chime.
template <class Record>
Item itemOf(const Record& record, const char* kind, const char* suffix = "") {
    // A light or siren gets its camera's ID, so only the kind tells their keys apart. The suffix
    // is added to a real name only: a blank description must stay empty, not become " Light", or
    // the saved name couldn't be put back later.
    return {.Kind = kind,
            .ID = std::to_string(record.ID),
            .Name = isBlank(record.Description) ? "" : record.Description + suffix,
            .Location = record.LocationID};
}

// A missing list leaves a gap, and so does a device without an id.
std::set<Discovered::Gap> gapsOf(const Devices& listing) {
    // Three lists hold cameras, and a saved item doesn't say which one it came from, so a single
    // missing list makes a gap for all cameras.
    constexpr std::pair<const char*, const char*> kindsByList[] = {
        {"doorbots", kind::Camera},
        {"authorized_doorbots", kind::Camera},
        {"stickup_cams", kind::Camera},
        {"chimes", kind::Chime},
        {"other", kind::Intercom},
        {"base_stations", Discovered::anyOfHub},
        {"beams_bridges", Discovered::anyOfHub},
    };
    std::set<std::string> kinds;
    for (const auto& [list, kind] : kindsByList) {
        if (listing.Missing.contains(list)) kinds.insert(kind);
    }
    // An ID of 0 means that the record had none. addListed drops such records, so without a gap
    // the saved device behind one would look removed.
    const auto lacksID = [](const auto& device) { return device.ID == 0; };
    if (std::ranges::any_of(listing.Cameras(), lacksID)) kinds.insert(kind::Camera);
    if (std::ranges::any_of(listing.Chimes, lacksID)) kinds.insert(kind::Chime);
    if (std::ranges::any_of(listing.Other, lacksID)) kinds.insert(kind::Intercom);
    // Only the cameras show which locations may have a mode.
    if (kinds.contains(kind::Camera)) kinds.insert(kind::Mode);

    std::set<Discovered::Gap> gaps;
    // The listing covers the whole account, so these gaps have no location and match saved items
    // anywhere.
    for (const auto& kind : kinds) gaps.insert({kind, ""});
    return gaps;
}

void addListed(const Devices& listing, std::vector<Item>& items) {
    for (const auto& camera : listing.Cameras()) {
        // This reference must not be used after the push_backs below, which may move the vector's
        // elements.
        auto& item = items.emplace_back(itemOf(camera, kind::Camera));
        item.Doorbell = camera.Doorbell;
        item.Battery = camera.BatteryLevel().has_value();
        if (camera.HasLight()) items.push_back(itemOf(camera, kind::Light, " Light"));
        if (camera.HasSiren()) items.push_back(itemOf(camera, kind::Siren, " Siren"));
    }
    for (const auto& chime : listing.Chimes) items.push_back(itemOf(chime, kind::Chime));
    for (const auto& intercom : listing.Intercoms()) {
        items.push_back(itemOf(intercom, kind::Intercom));
    }
    // Records without an ID would all share a key such as "ring:camera:0".
    std::erase_if(items, [](const Item& item) { return item.ID == "0"; });
}

struct hubsAnswer {
    std::vector<LocDevicePtr> devices;
    bool isWhole = false;  // every hub has listed its devices
};

// Listens until the session fails or its time is up, then takes the devices collected so far. The
// limit starts at 30 s, drops to 10 s at the first update and to 2 s once hubCount hubs have
// listed their devices.
Result<hubsAnswer> askHubs(const Context& context, Client& client, const std::string& locationID,
                           size_t hubCount) {
    Scope listening(context, hubTimeout);
    bool heard = false;
    bool complete = false;
    Location location(client, locationID, [&] {
        // Only the first update sets this limit. If later ones did too, a hub that keeps sending
        // could hold the session open.
        if (!std::exchange(heard, true)) listening.SetLimit(otherHubsTime);
        if (!complete && location.AllHubsListed(hubCount)) {
            complete = true;
            listening.SetLimit(lateListsTime);
        }
    });
    const auto why = location.Session(listening);
    // Checked before the devices, so that a caller who has stopped gets that as the error and not
    // a partial list.
    if (context.Ended()) return context.Cause();

    hubsAnswer answer{location.Devices(), complete};
    // A partial list still counts as an answer; isWhole tells addHubDevices to record a gap for
    // the rest.
    if (!answer.devices.empty()) return answer;
    return listening.Ended() ? Error("no devices from its hub") : why;
}

Result<void> addHubDevices(const Context& context, Client& client, const std::string& location,
                           size_t hubCount, Discovered& found) {
    const auto answer = askHubs(context, client, location, hubCount);
    if (!answer) return Wrap("ring location " + location, answer.error());
    const Discovered::Gap gap{Discovered::anyOfHub, location};
    if (!answer->isWhole) found.Gaps.insert(gap);
    for (const auto& device : answer->devices) {
        // KindOf returns nothing for a device without a type, so it is skipped below, and the gap
        // protects its saved item.
        if (device->DeviceType.empty()) found.Gaps.insert(gap);
        const auto kind = KindOf(*device);
        if (kind.empty()) continue;
        // A beam counts as having a motion sensor if it reports a motion status and motion isn't
        // switched off. A missing MotionEnabled counts as on.
        const bool isBeam = kind == "beam" || kind == "beam-dimmer";
        found.Items.push_back({
            .Kind = std::string(kind),
            .ID = device->ZID,
            .Name = isBlank(device->Name) ? "" : device->Name,
            .Location = location,
            .Type = device->DeviceType,
            .Motion =
                isBeam && !device->MotionStatus.empty() && device->MotionEnabled.value_or(true),
        });
    }
    return {};
}

// Locations that have cameras but no alarm may have a mode.
void addModes(const Context& context, Client& client, const Devices& listing, Discovered& found) {
    std::set<std::string> asked;
    std::vector<std::string> switchable;
    for (const auto& camera : listing.Cameras()) {
        const auto& location = camera.LocationID;
        // The insert runs only for locations without a base station, and fails for a location
        // already seen. Two cameras at one place therefore cause one request, and `asked` stays
        // empty if there is no place to ask about.
        if (std::ranges::count(listing.BaseStations, location, &Devices::Hub::LocationID) > 0 ||
            !asked.insert(location).second) {
            continue;
        }
        const auto mode = GetLocationMode(context, client, location);
        if (!mode) found.Gaps.insert({kind::Mode, location});
        if (mode && mode->Switchable()) switchable.push_back(location);
    }
    if (asked.empty()) return;

    std::map<std::string, std::string> names;
    // Names are optional here: if the request fails, the modes are still added with an empty name,
    // which the merge can fill from the saved item.
    for (const auto& place : Locations(context, client).value_or(std::vector<Place>())) {
        names[place.ID] = place.Name;
    }
    for (const auto& location : switchable) {
        const auto& name = names[location];
        found.Items.push_back({.Kind = kind::Mode,
                               .ID = location,
                               .Name = isBlank(name) ? "" : name + " Mode",
                               .Location = location});
    }
}

using ItemsByKey = std::map<std::string, Item>;

// A failed request must not remove a device from Home, and a camera never loses its light or siren.
bool mayStillBeThere(const Item& saved, const ItemsByKey& kept,
                     const std::set<Discovered::Gap>& gaps) {
    // The light "ring:light:42" stays if "ring:camera:42" is in the merged map, whether that
    // camera was just found or was kept because of a gap.
    if (saved.Kind == kind::Light || saved.Kind == kind::Siren) {
        return kept.contains(Item{.Kind = kind::Camera, .ID = saved.ID}.Key());
    }
    // A hub that didn't answer can't say which kinds of devices it has, so all hub kinds share one
    // gap kind.
    const std::string kind = saved.IsOfHub() ? Discovered::anyOfHub : saved.Kind;
    return gaps.contains({kind, ""}) || gaps.contains({kind, saved.Location});
}

std::vector<Item> keepWhatWasKnown(std::vector<Item> saved, const Discovered& found) {
    ItemsByKey byKey;
    // If a key occurs twice, emplace keeps the first item.
    for (const auto& item : found.Items) byKey.emplace(item.Key(), item);
    std::ranges::sort(saved, {}, &Item::Key);  // so that a camera comes before its light
    for (const auto& old : saved) {
        if (const auto twin = byKey.find(old.Key()); twin != byKey.end()) {
            auto& item = twin->second;
            if (item.Name.empty()) item.Name = old.Name;
            item.Hidden = old.Hidden;
            item.SaveBattery = old.SaveBattery;
            // Applies to a camera now known to be wired. If its battery was unknown when it was
            // saved, Home may have seen a battery service, so that service stays, and the saved
            // flag carries it through later merges. A camera with a battery clears the flag.
            item.ShowsBattery =
                !item.Battery.value_or(false) && (old.ShowsBattery || BatteryIsUnknown(old));
        } else if (mayStillBeThere(old, byKey, found.Gaps)) {
            // Added to the same map that mayStillBeThere searches, so a camera kept here also
            // keeps its light and siren.
            byKey.emplace(old.Key(), old);
        }
    }
    std::vector<Item> items;
    items.reserve(byKey.size());
    // Walking the map gives the items in key order.
    for (auto& [key, item] : byKey) {
        items.push_back(std::move(item));
        items.back().Name = items.back().Label();  // log lines begin with the name
    }
    return items;
}

void markBatteries(const std::vector<Camera>& cameras, std::vector<Item>& items) {
    for (const auto& camera : cameras) {
        for (auto& item : items) {
            // Items already settled are left alone, so a value learned earlier isn't overwritten,
            // and a camera missing from the listing stays unknown for another try.
            if (!BatteryIsUnknown(item) || item.Number() != camera.ID) continue;
            item.Battery = camera.BatteryLevel().has_value();
            item.ShowsBattery = !*item.Battery;
        }
    }
}

}  // namespace

std::string_view KindOf(const LocDevice& device) {
    if (device.Status == "disabled") return "";
    if (device.DeviceType == "sensor") {
        // The bare "sensor" type doesn't tell what it senses, so the name decides: "Hall Motion"
        // becomes motion, and "Back Door" becomes contact.
        return LowerCase(device.Name).find("motion") != std::string::npos ? "motion" : "contact";
    }
    if (device.DeviceType.starts_with("lock.")) return "lock";
    for (const auto& [type, kind] : kindsByType) {
        if (type == device.DeviceType) return kind;
    }
    return "";
}

Result<Discovered> Discover(const Context& context, Client& client) {
    TRY(const auto listing, RingDevices(context, client));
    Discovered found{.Gaps = gapsOf(listing)};
    addListed(listing, found.Items);

    // Base stations and bridges are counted together: one of each at a location makes 2, and
    // askHubs waits for both lists.
    std::map<std::string, size_t> hubCounts;  // by location
    for (const auto& hub : listing.BaseStations) hubCounts[hub.LocationID]++;
    for (const auto& hub : listing.BeamsBridges) hubCounts[hub.LocationID]++;
    for (const auto& [location, count] : hubCounts) {
        // One failing location fails the whole discovery, whereas addModes turns its failures into
        // gaps.
        TRY(addHubDevices(context, client, location, count, found));
    }
    addModes(context, client, listing, found);
    return found;
}

Result<std::vector<Item>> SaveInventory(const Context& context, const driver::World& world,
                                        std::string_view email, Client& client) {
    TRY(const auto found, Discover(context, client));
    std::vector<Item> items;
    TRY(UpdateAccount(world, email, [&](Account& account) -> Result<void> {
        // Merges with the items as they are in the account now, not as they were before the slow
        // requests.
        items = account.Items = keepWhatWasKnown(account.Items, found);
        return {};
    }));
    return items;
}

bool BatteryIsUnknown(const Item& item) { return item.IsCamera() && !item.Battery; }

void LearnBatteries(const Context& context, const driver::World& world, std::string_view email,
                    Client& client) {
    const auto listing = RingDevices(Scope(context, batteriesTimeout), client);
    // Silent if the caller has stopped. Running into the 20 s limit ends only the inner scope, so
    // that is still logged.
    if (context.Ended()) return;
    if (!listing) {
        world.Logf("ring {}: cameras' batteries not known yet: {}", email, listing.error());
        return;
    }
    const auto saved = UpdateAccount(world, email, [&](Account& account) -> Result<void> {
        markBatteries(listing->Cameras(), account.Items);
        return {};
    });
    if (!saved) {
        world.Logf("ring {}: saving which cameras have a battery: {}", email, saved.error());
    }
}

}  // namespace tarnwel::ring
