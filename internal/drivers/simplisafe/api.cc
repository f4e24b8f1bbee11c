/*
 * Talks to SimpliSafe's cloud: it maps the JSON answers to records, offers one function for each
 * request, and keeps the event socket open. Requests go through the Client, which supplies the
 * login, and return errors that name the operation. For events, Listen reconnects for as long as
 * its context allows; each connection sends a greeting with the user and an access token, then
 * hands each message to Dispatch, which calls the listener. The socket counts as well only once
 * the cloud confirms the subscription, and its failures share the client's outage record.
 */
#include "internal/drivers/simplisafe/api.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "base/time_text.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/reconnect.h"
#include "platform/websocket/client.h"
#include "platform/websocket/conn.h"

namespace tarnwel::simplisafe {
// These aren't in the unnamed namespace, because JSON finds them by their record's namespace.

static void Describe(json::Fields& fields, SensorStatus& status) {
    fields("triggered", status.Triggered);
    fields("smokeTriggered", status.SmokeTriggered);
    fields("coTriggered", status.COTriggered);
    fields("malfunction", status.Malfunction);
    fields("temperature", status.Fahrenheit);
    fields("lockState", status.LockState);
    fields("lockJamState", status.LockJamState);
    fields("lockLowBattery", status.LockLowBattery);
}

static void Describe(json::Fields& fields, SensorFlags& flags) {
    fields("lowBattery", flags.LowBattery);
    fields("offline", flags.Offline);
}

static void Describe(json::Fields& fields, SensorInfo& sensor) {
    fields("serial", sensor.Serial);
    fields("type", sensor.Type);
    fields("name", sensor.Name);
    fields("status", sensor.Status);
    fields("flags", sensor.Flags);
}

static void Describe(json::Fields& fields, CameraAdmin& admin) {
    fields("webRTCProvider", admin.Provider);
}

static void Describe(json::Fields& fields, CameraSettings& settings) {
    fields("cameraName", settings.Name);
    fields("admin", settings.Admin);
    fields("shutterOff", settings.ShutterOff);
    fields("shutterHome", settings.ShutterHome);
    fields("shutterAway", settings.ShutterAway);
}

static void Describe(json::Fields& fields, CameraFeatures& features) {
    fields("privacyShutter", features.PrivacyShutter);
    fields("doorbell", features.Doorbell);
    fields("battery", features.Battery);
}

static void Describe(json::Fields& fields, CameraInfo& camera) {
    fields("uuid", camera.UUID);
    fields("model", camera.Model);
    fields("status", camera.Status);
    fields("cameraSettings", camera.Settings);
    fields("supportedFeatures", camera.Features);
}

// Cameras keeps a missing list apart from an empty one. The sign-in relies on this to decide
// whether the saved cameras stay.
static void Describe(json::Fields& fields, Base& base) {
    fields("serial", base.Serial);
    fields("alarmState", base.AlarmState);
    fields("isAlarming", base.IsAlarming);
    fields("version", base.Version);
    fields("isOffline", base.IsOffline);
    fields("cameras", base.Cameras);
}

static void Describe(json::Fields& fields, Location& location) {
    fields("account", location.Account);
    fields("system", location.System);
}

// A missing sid leaves 0 in the record and a missing status leaves it unset; Subscriptions refuses
// the first and accepts the second.
static void Describe(json::Fields& fields, Subscription& subscription) {
    fields("sid", subscription.SID);
    fields("sStatus", subscription.Status);
    fields("activated", subscription.Activated);
    fields("location", subscription.Location);
}

static void Describe(json::Fields& fields, Room& room) {
    fields("liveKitURL", room.URL);
    fields("userToken", room.Token);
}

static void Describe(json::Fields& fields, Event& event) {
    fields("eventCid", event.CID);
    fields("sid", event.SID);
    fields("sensorSerial", event.SensorSerial);
    fields("videoStartedBy", event.Camera);
}

namespace api {
namespace {

using namespace std::chrono_literals;

// 4 MiB, the most that is buffered while looking for a picture. With chunks of 32 KiB that takes
// at least 128 reads.
constexpr size_t maxPictureSize = 4 << 20;
constexpr size_t pictureChunkSize = 32 << 10;
constexpr Duration pictureTimeout = 30s;

// A successful call isn't proof enough, because the cloud can answer with "success": false. Only
// an explicit false counts as a failure: a reply that is empty, isn't JSON or lacks the field
// passes as done.
Result<void> post(const Context& context, Client& client, std::string_view operation,
                  std::string url, json::Value body) {
    TRY(const auto answer, client.Call(context, {.Operation = operation,
                                                 .Method = "POST",
                                                 .Url = std::move(url),
                                                 .Body = std::move(body)}));
    const auto told = json::Parse(answer).value_or(json::Value());
    if (told["success"] == json::Value(false)) return Failed(operation, ErrNotDone);
    return {};
}

// A subscription without a status counts as active.
bool isActive(const Subscription& subscription) {
    const int status = subscription.Status.value_or(7);
    return status == 7 || status == 10 || status == 20;
}

// Escapes only the UUID. The rest holds a path and a query, so callers have to pass it ready for
// use.
std::string mediaUrl(std::string_view uuid, std::string_view rest) {
    return Format("{}/v1/{}/{}", setting::Media.Get(), http::EscapePath(uuid), rest);
}

// The first picture of a motion JPEG stream, from its start marker to its end marker.
Result<Bytes> firstJPEG(const Context& context, Stream& body) {
    constexpr std::string_view startOfImage = "\xff\xd8";
    constexpr std::string_view endOfImage = "\xff\xd9";

    Bytes chunk(pictureChunkSize);
    std::string received;
    size_t start = std::string::npos;
    while (received.size() < maxPictureSize) {
        // Shrinks the last read to the space that is left, so the buffer can't grow beyond the
        // limit.
        const size_t room = std::min(chunk.size(), maxPictureSize - received.size());
        const auto count = body.Read(context, std::span(chunk).first(room));
        // The end of the stream before a whole picture leads to the error below, while other
        // failures are returned as they are.
        if (!count && Is(count.error(), ErrEnd)) break;
        if (!count) return count.error();

        // A marker may start in the previous chunk.
        const size_t from = received.empty() ? 0 : received.size() - 1;
        received += AsText(std::span(chunk).first(*count));
        if (start == std::string::npos) start = received.find(startOfImage, from);
        if (start == std::string::npos) continue;
        // An end marker that comes before the start belongs to a picture whose beginning was
        // missed, so the search never begins ahead of the start.
        const size_t end = received.find(endOfImage, std::max(from, start));
        if (end == std::string::npos) continue;
        // Includes the end marker itself: a start at 60 and an end marker at 5000 give 5000 + 2 -
        // 60 = 4942 bytes. The result is a copy, since the buffer is local.
        return Copy(AsBytes(received).subspan(start, end + endOfImage.size() - start));
    }
    return Error("no picture in the reply");
}

}  // namespace

Result<std::vector<Subscription>> Subscriptions(const Context& context, Client& client) {
    TRY(const auto user, client.UserID(context));
    const Request request{
        .Operation = "subscriptions",
        .Url = Format("{}/users/{}/subscriptions?activeOnly=false", setting::API.Get(), user)};
    TRY(auto listed, client.Ask<std::vector<Subscription>>(context, request, "subscriptions"));
    // 0 is what a missing sid leaves behind. One such entry rejects the whole list, so that the
    // sign-in fails instead of quietly losing a system.
    if (std::ranges::count(listed, 0, &Subscription::SID) > 0) {
        return Error("simplisafe: subscriptions: no sid");
    }
    // Runs before the count below, so that an ended subscription doesn't make the remaining one
    // look like one of several.
    std::erase_if(listed, std::not_fn(isActive));

    // If a location has several subscriptions, those that were never activated are leftovers.
    std::map<std::string, size_t> counts;
    for (const auto& subscription : listed) counts[subscription.Location.Account]++;
    // With two active subscriptions for one account, one activated and one with 0, the second is
    // dropped. A single subscription stays even with 0, because its count is 1.
    std::erase_if(listed, [&](const Subscription& subscription) {
        return counts[subscription.Location.Account] > 1 && subscription.Activated <= 0;
    });
    return listed;
}

Result<Base> State(const Context& context, Client& client, int64_t sid) {
    const Request request{.Operation = "subscription",
                          .Url = Format("{}/subscriptions/{}/", setting::API.Get(), sid)};
    TRY(auto subscription, client.Ask<Subscription>(context, request, "subscription"));
    auto& base = subscription.Location.System;
    // A missing field reads as empty text, and a caller couldn't tell what that means for the
    // alarm.
    if (base.AlarmState.empty()) return Error("simplisafe: subscription: no alarm state");
    // The reference points into a local record, so without the move the base and its list of
    // cameras would be copied.
    return std::move(base);
}

Result<std::vector<SensorInfo>> Sensors(const Context& context, Client& client, int64_t sid) {
    const Request request{.Operation = "sensors",
                          .Url = Format("{}/ss3/subscriptions/{}/sensors?forceUpdate=false",
                                        setting::API.Get(), sid)};
    return client.Ask<std::vector<SensorInfo>>(context, request, "sensors");
}

Result<void> SetState(const Context& context, Client& client, int64_t sid, std::string_view state) {
    // The word becomes part of the path without escaping, so only these three get through, and a
    // wrong one fails before a request is made.
    if (state != "off" && state != "home" && state != "away") {
        return Error("simplisafe: state " + Quote(state));
    }
    return post(context, client, "set state",
                Format("{}/ss3/subscriptions/{}/state/{}", setting::API.Get(), sid, state), {});
}

Result<void> SetLock(const Context& context, Client& client, int64_t sid, std::string_view serial,
                     bool lock) {
    return post(
        context, client, "set lock",
        Format("{}/doorlock/{}/{}/state", setting::API.Get(), sid, http::EscapePath(serial)),
        json::Value::Object({{"state", lock ? "lock" : "unlock"}}));
}

Result<void> WakeCameras(const Context& context, Client& client, int64_t sid) {
    return post(context, client, "camera wakeup",
                Format("{}/v1/ss3/subscriptions/{}/camera-wakeup", setting::AppHub.Get(), sid),
                json::Value::Object({{"wakeAll", true}}));
}

Result<Bytes> Picture(const Context& context, Client& client, std::string_view uuid, int width) {
    // One limit of 30 s covers both opening the stream and reading from it, so a stream that opens
    // but sends no complete picture can't hold the caller for longer.
    const Scope limited(context, pictureTimeout);
    TRY(const auto body,
        client.Open(limited, "snapshot", mediaUrl(uuid, Format("mjpg?x={}&fr=1", width))));
    auto picture = firstJPEG(limited, *body);
    if (!picture) return Failed("snapshot", picture.error());
    return picture;
}

// Hands the open stream to the caller. Unlike Picture, it sets no time limit of its own, as a live
// view may last; the caller's context has to end it.
Result<std::unique_ptr<Stream>> OpenFLV(const Context& context, Client& client,
                                        std::string_view uuid, int width) {
    return client.Open(context, "live view",
                       mediaUrl(uuid, Format("flv?x={}&audioEncoding=AAC", width)));
}

Result<Room> LiveRoom(const Context& context, Client& client, int64_t sid, std::string_view uuid) {
    const Request request{.Operation = "live view",
                          .Url = Format("{}/v2/cameras/{}/{}/live-view", setting::AppHub.Get(),
                                        http::EscapePath(uuid), sid)};
    TRY(auto room, client.Ask<Room>(context, request, "liveKitDetails"));
    // Both parts are needed to join the room, so a reply that lacks either is an error here and
    // not later, when the caller connects.
    if (room.URL.empty() || room.Token.empty()) {
        return Error("simplisafe: live view: no LiveKit room");
    }
    return room;
}

}  // namespace api

namespace {

using namespace std::chrono_literals;

constexpr Duration dialTimeout = 20s;
// In a silent connection the pings go out at 55 s and 110 s, which leaves 10 s for the second
// answer before 120 s are over. A change to one of the two values has to keep that order.
constexpr Duration pingPeriod = 55s;
constexpr Duration maxSilence = 120s;  // two pings, plus time for the second answer
// The longest pause is short, because systems without sensors are polled only once a minute, which
// is late to notice the end of an outage.
constexpr Backoff::Rule retries{.First = 5s, .Max = 20s, .ResetAfter = 10min};

// An envelope of CloudEvents 1.0.
std::string identify(const std::string& access, int64_t user, WallTime now) {
    using json::Value;
    // The ID and the fraction of the time come from the same number. For one that ends in 5007,
    // the fraction is 7 and is padded to .007.
    const auto milliseconds = now.time_since_epoch() / 1ms;
    auto second = TimeText(FromUnix(UnixSeconds(now)));
    // Takes the Z off so that the milliseconds can go between the seconds and the Z, which is put
    // back below.
    second.pop_back();  // "Z"
    const auto data = Value::Object({
        {"auth", Value::Object({{"schema", "bearer"}, {"token", access}})},
        {"join", Value::List({Format("uid:{}", user)})},
    });
    return json::Encode(Value::Object({
        {"data", data},
        {"datacontenttype", "application/json"},
        {"id", Format("ts:{}", milliseconds)},
        {"source", UserAgent},
        {"specversion", "1.0"},
        {"time", Format("{}.{:03}Z", second, milliseconds % 1000)},
        {"type", setting::IdentifyType.Get()},
    }));
}

// Reads events until the connection fails.
Error converse(const Context& context, ws::Conn& socket, const std::string& greeting,
               const Listener& listener) {
    // The greeting has to go first: it carries the token and names the user whose events are
    // wanted. If it can't be written, the connection is given up.
    TRY(socket.WriteText(context, greeting));
    ws::Heartbeat heartbeat(context.Time(), socket,
                            {pingPeriod, maxSilence, Error("simplisafe: no answer to pings")});
    while (true) {
        // The only way out of the loop is a failed read, which includes the heartbeat's own error
        // after too long a silence. A message that makes no sense doesn't end the connection,
        // because Dispatch ignores it.
        TRY(const auto message, heartbeat.Read(context));
        Dispatch(message.Payload, listener);
    }
}

// Opens one connection and serves it until it fails.
Error connect(const Context& context, Client& client, const std::string& address,
              const Listener& listener) {
    // Asks for the token on each connection instead of once in Listen, since the socket may be
    // reopened long after an earlier token has expired.
    TRY(const auto user, client.UserID(context));
    TRY(const auto access, client.AccessToken(context));
    // The scope is a temporary that ends with this statement, so the 20 s limit the dial alone.
    // The conversation runs under the caller's context and may last.
    TRY(const auto socket,
        ws::Dial(Scope(context, dialTimeout), address, {{"User-Agent", UserAgent}}));

    const Error ended =
        converse(context, *socket, identify(access, user, context.Time().Now().Wall), listener);
    socket->Close();
    // Replaces the library's general error with one that names the socket, for the log. Other
    // errors keep their own text.
    if (Is(ended, ws::ErrClosed)) return Error("simplisafe: the event socket was closed");
    return ended;
}

}  // namespace

// Text that isn't JSON becomes a null value, whose fields are empty, so it falls through the
// checks and is dropped. A type that ends in ".subscribed" is the confirmation and is handled
// before the source is looked at.
void Dispatch(std::string_view message, const Listener& listener) {
    const auto envelope = json::Parse(message).value_or(json::Value());
    if (envelope["type"].Text().ends_with(".subscribed")) return listener.OnSubscribed();

    const auto& data = envelope["data"];
    if (envelope["source"].Text() != "messagequeue" || data.Is() != json::Kind::Object) return;
    // An event that doesn't fit the record is skipped without an error, so one odd message can't
    // cost the connection.
    if (Event event; json::Read(data, event)) listener.OnEvent(event);
}

void Listen(const Context& context, Client& client, const std::string& address,
            const Listener& listener, const Logf& logf) {
    driver::FailureLog failures(context.Time(), "simplisafe: event socket", logf, &client.Outage);
    const auto failed = [&](const Error& why) { failures.Failed(why); };
    // Wraps the listener so that the failure log is told first. A connection that opens but is
    // never confirmed therefore doesn't count as a recovery, and its end is one more failure in
    // the same outage.
    const Listener following{.OnEvent = listener.OnEvent, .OnSubscribed = [&] {
                                 failures.Well();
                                 listener.OnSubscribed();
                             }};
    // Each attempt runs a whole connection, from the dial to its failure, and returns the reason.
    // The failure log and this call are given the same outage, so the two have to go on sharing
    // it.
    driver::Reconnect(
        context, retries, failed,
        [&](Backoff&) { return connect(context, client, address, following); }, &client.Outage);
}

}  // namespace tarnwel::simplisafe
