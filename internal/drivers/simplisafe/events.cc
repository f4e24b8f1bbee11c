#include "internal/drivers/simplisafe/events.h"

#include "base/text.h"
#include "base/time_text.h"
#include "internal/driver/kit/failure_log.h"
#include "internal/driver/kit/reconnect.h"
#include "internal/drivers/simplisafe/settings.h"
#include "platform/websocket/client.h"
#include "platform/websocket/heartbeat.h"

namespace tarnwel::simplisafe {

static void Describe(json::Fields& fields, Event& event) {
    fields("eventCid", event.CID);
    fields("sid", event.SID);
    fields("sensorSerial", event.SensorSerial);
    fields("videoStartedBy", event.Camera);
}

namespace {

using namespace std::chrono_literals;

constexpr Duration dialTimeout = 20s;
constexpr Duration pingPeriod = 55s;
constexpr Duration maxSilence = 120s;  // two pings, plus time for the second answer
constexpr Backoff::Rule retries{.First = 5s, .Max = 5min, .ResetAfter = 10min};

// An envelope of CloudEvents 1.0.
std::string identify(const std::string& access, int64_t user, WallTime now) {
    using json::Value;
    const auto milliseconds = now.time_since_epoch() / 1ms;
    auto second = TimeText(FromUnix(UnixSeconds(now)));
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
    TRY(socket.WriteText(context, greeting));
    ws::Heartbeat heartbeat(context.Time(), socket,
                            {pingPeriod, maxSilence, Error("simplisafe: no answer to pings")});
    while (true) {
        TRY(const auto message, heartbeat.Read(context));
        Dispatch(message.Payload, listener);
    }
}

// Opens one connection and serves it until it fails.
Error connect(const Context& context, Client& client, const std::string& address,
              const Listener& listener) {
    TRY(const auto user, client.UserID(context));
    TRY(const auto access, client.AccessToken(context));
    TRY(const auto socket,
        ws::Dial(Scope(context, dialTimeout), address, {{"User-Agent", UserAgent}}));

    const Error ended =
        converse(context, *socket, identify(access, user, context.Time().Now().Wall), listener);
    socket->Close();
    if (Is(ended, ws::ErrClosed)) return Error("simplisafe: the event socket was closed");
    return ended;
}

}  // namespace

void Dispatch(std::string_view message, const Listener& listener) {
    const auto envelope = json::Parse(message).value_or(json::Value());
    if (envelope["type"].Text().ends_with(".subscribed")) return listener.OnSubscribed();

    const auto& data = envelope["data"];
    if (envelope["source"].Text() != "messagequeue" || data.Is() != json::Kind::Object) return;
    if (Event event; json::Read(data, event)) listener.OnEvent(event);
}

void Listen(const Context& context, Client& client, const std::string& address,
            const Listener& listener, const Logf& logf) {
    driver::FailureLog failures(context.Time(), "simplisafe: event socket", logf, listener.IsAway);
    const auto failed = [&](const Error& why, Duration) { failures.Failed(why); };
    const Listener following{.OnEvent = listener.OnEvent, .OnSubscribed = [&] {
                                 failures.Well();
                                 listener.OnSubscribed();
                             }};
    driver::Reconnect(context, retries, failed,
                      [&](Backoff&) { return connect(context, client, address, following); });
}

}  // namespace tarnwel::simplisafe
