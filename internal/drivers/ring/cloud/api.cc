#include "internal/drivers/ring/cloud/api.h"

#include <utility>

#include "base/text.h"

namespace tarnwel::ring {
namespace {

using json::Value;

std::string apiURL(const std::string& path) { return setting::API.Get() + path; }

std::string doorbotURL(int64_t id, std::string_view action) {
    return apiURL(Format("/clients_api/doorbots/{}/{}", id, action));
}

std::string chimeURL(int64_t id, std::string_view action) {
    return apiURL(Format("/clients_api/chimes/{}/{}", id, action));
}

std::string settingsURL(int64_t id) {
    return apiURL(Format("/devices/v1/devices/{}/settings", id));
}

std::string modeURL(const std::string& location) {
    return setting::AppAPI.Get() + "/api/v1/mode/location/" + http::EscapePath(location);
}

// For requests whose answer has no content but its status.
Result<void> done(const Result<std::string>& answer) {
    if (!answer) return answer.error();
    return {};
}

// An answer without a body is null.
Result<Value> parsed(const Result<std::string>& answer) {
    if (!answer) return answer.error();
    if (answer->empty()) return Value();
    return json::Parse(*answer);
}

template <class T>
Result<T> get(const Context& context, Client& client, const std::string& address) {
    TRY(const auto answer, parsed(client.Do(context, "GET", address)));
    T record;
    TRY(json::Read(answer, record));
    return record;
}

}  // namespace

Result<std::string> Email(const Context& context, Client& client) {
    TRY(const auto answer, get<Value>(context, client, apiURL("/clients_api/profile")));
    const auto& email = answer["profile"]["email"].Text();
    if (email.empty()) return Error("ring: profile without an email");
    return email;
}

Result<Devices> RingDevices(const Context& context, Client& client) {
    TRY(const auto answer, get<Value>(context, client, apiURL("/clients_api/ring_devices")));
    Devices devices;
    TRY(json::Read(answer, devices));

    static const auto lists = json::Write(Devices());
    for (const auto& list : lists.Members()) {
        if (answer[list.Name].Is() != json::Kind::List) devices.Missing.insert(list.Name);
    }
    if (devices.Missing.size() == lists.Members().size()) {
        return Error("ring: no devices in the reply");
    }
    return devices;
}

Result<std::vector<Place>> Locations(const Context& context, Client& client) {
    TRY(const auto answer, get<Value>(context, client, apiURL("/devices/v1/locations")));
    std::vector<Place> places;
    TRY(json::Read(answer["user_locations"], places));
    return places;
}

Result<void> RegisterPush(const Context& context, Client& client, const std::string& token) {
    auto metadata = installationMetadata();
    metadata.Set("pn_dict_version", "2.0.0");
    metadata.Set("pn_service", "fcm");
    const auto device = Value::Object(
        {{"metadata", metadata}, {"os", "android"}, {"push_notification_token", token}});
    return done(client.Do(context, "PATCH", apiURL("/clients_api/device"),
                          Value::Object({{"device", device}})));
}

Result<Camera> FindCamera(const Context& context, Client& client, int64_t id) {
    TRY(const auto devices, RingDevices(context, client));
    for (auto& camera : devices.Cameras()) {
        if (camera.ID == id) return std::move(camera);
    }
    return Errorf("ring doesn't list camera {}", id);
}

Result<void> SetLight(const Context& context, Client& client, int64_t id, bool on) {
    return done(client.Do(context, "PUT",
                          doorbotURL(id, on ? "floodlight_light_on" : "floodlight_light_off")));
}

Result<void> SetSiren(const Context& context, Client& client, int64_t id, bool on) {
    return done(client.Do(context, "PUT", doorbotURL(id, on ? "siren_on" : "siren_off")));
}

Result<bool> MotionDetection(const Context& context, Client& client, int64_t id) {
    TRY(const auto answer, get<Value>(context, client, settingsURL(id)));
    const auto& enabled = answer["motion_settings"]["motion_detection_enabled"];
    if (enabled.Is() != json::Kind::Truth) {
        return Error("ring didn't say whether motion detection is on");
    }
    return enabled.Truth();
}

Result<void> SetMotionDetection(const Context& context, Client& client, int64_t id, bool on) {
    const auto motion = Value::Object({{"motion_detection_enabled", on}});
    return done(
        client.Do(context, "PATCH", settingsURL(id), Value::Object({{"motion_settings", motion}})));
}

Result<void> Subscribe(const Context& context, Client& client, int64_t id, bool dings,
                       bool motions) {
    if (dings) TRY(client.Do(context, "POST", doorbotURL(id, "subscribe")));
    if (motions) TRY(client.Do(context, "POST", doorbotURL(id, "motions_subscribe")));
    return {};
}

Result<Picture> Snapshot(const Context& context, Client& client, int64_t id, WallTime after) {
    auto address = Format("{}/snapshots/next/{}?", setting::Snapshots.Get(), id);
    if (after != WallTime()) {
        address += Format("after-ms={}&", after.time_since_epoch() / std::chrono::milliseconds(1));
    }
    return client.ImageAt(context, address + "extras=force&max-wait-ms=10000");
}

Result<Picture> SnapshotByUUID(const Context& context, Client& client, std::string_view uuid) {
    const auto bare = http::EscapeQuery(uuid.substr(0, uuid.find(':')));
    return client.ImageAt(context, apiURL("/clients_api/snapshots/uuid?uuid=" + bare));
}

Result<std::string> SignalTicket(const Context& context, Client& client) {
    const auto address = setting::AppAPI.Get() + "/api/v1/clap/ticket/request/signalsocket";
    TRY(const auto answer, parsed(client.Do(context, "POST", address)));
    if (answer["ticket"].Text().empty()) return Error("ring: no signalling ticket");
    return answer["ticket"].Text();
}

Result<void> PlaySound(const Context& context, Client& client, int64_t id, std::string_view kind) {
    return done(
        client.Do(context, "POST", chimeURL(id, "play_sound"), Value::Object({{"kind", kind}})));
}

Result<void> Snooze(const Context& context, Client& client, int64_t id, std::chrono::minutes time) {
    const auto body = time.count() > 0 ? Value::Object({{"time", time.count()}}) : Value();
    return done(client.Do(context, "POST", chimeURL(id, "do_not_disturb"), body));
}

Result<void> Unlock(const Context& context, Client& client, int64_t id) {
    const auto call = Value::Object({{"jsonrpc", "2.0"},
                                     {"method", "unlock_door"},
                                     {"params", Value::Object({{"door_id", 0}, {"user_id", 0}})}});
    TRY(const auto answer,
        client.Do(context, "PUT", apiURL(Format("/commands/v1/devices/{}/device_rpc", id)),
                  Value::Object({{"command_name", "device_rpc"}, {"request", call}})));
    // The intercom's own refusal comes within a successful answer. Any other text is no refusal.
    const auto told = json::Parse(answer).value_or(Value());
    const bool failed = !told["error"].IsNull();
    const auto code = told[failed ? "error" : "result"]["code"].Whole().value_or(0);
    if (failed || code != 0) return Errorf("ring: the intercom refused (code {})", code);
    return {};
}

Result<LocationMode> GetLocationMode(const Context& context, Client& client,
                                     const std::string& location) {
    TRY(auto mode, get<LocationMode>(context, client, modeURL(location)));
    if (mode.Mode.empty()) return Error("ring: no mode in the reply");
    return mode;
}

Result<void> SetLocationMode(const Context& context, Client& client, const std::string& location,
                             std::string_view mode) {
    if (mode != "home" && mode != "away" && mode != "disarmed") {
        return Error("ring: location mode " + Quote(mode));
    }
    return done(client.Do(context, "POST", modeURL(location), Value::Object({{"mode", mode}})));
}

Result<Ticket> GetTicket(const Context& context, Client& client, const std::string& location) {
    const auto address = Format(
        "{}/api/v1/clap/tickets?locationID={}&enableExtendedEmergencyCellUsage=true"
        "&requestedTransport=ws",
        setting::AppAPI.Get(), http::EscapeQuery(location));
    TRY(auto ticket, get<Ticket>(context, client, address));
    if (ticket.Host.empty() || ticket.Secret.empty()) return Error("ring: ticket without a host");
    return ticket;
}

}  // namespace tarnwel::ring
