/*
 * Runs a camera's live view over a signalling WebSocket and a WebRTC peer. Call::Dial opens the
 * socket and sends the offer; Serve then reads on a worker thread while its own thread sends what
 * the outbox holds. Both loops and the peer's handlers report their end by cancelling `life`,
 * which stops the rest. Watch wraps this in a stream that dials again when the camera didn't join,
 * and hands KeyFrame and Talk to the current call.
 */
#include "internal/drivers/ring/live/call.h"

#include "base/text.h"
#include "base/thread.h"
#include "base/utf8.h"
#include "base/worker.h"
#include "internal/drivers/ring/cloud/api.h"
#include "platform/http/form.h"
#include "platform/websocket/conn.h"

namespace tarnwel::ring {
namespace {

using namespace std::chrono_literals;
using json::Value;
using webrtc::Kind;

constexpr auto dialTimeout = 20s;
constexpr auto writeTimeout = 10s;
constexpr auto goodbyeTimeout = 500ms;
constexpr auto pingPeriod = 5s;
constexpr auto heartbeatPeriod = 60s;  // WebSocket pings, because the JSON pings get no answer
// Longer than two heartbeat periods (120 s), so a single lost answer doesn't end the call.
constexpr auto maxSilence = 130s;
constexpr size_t maxQueued = 256;

std::string signalURL(const std::string& ticket) {
    return http::WithQuery(Format("wss://{}:443/ws", setting::Signalling.Get()),
                           {{"api_version", "4.0"},
                            {"auth_type", "ring_solutions"},
                            {"client_id", "ring_site-" + NewHardwareID()},
                            {"token", ticket}});
}

// Audio goes both ways because Talk sends speech on it; video is only received. Payload type 103
// carries retransmissions of 102, as its "apt" parameter says.
std::vector<webrtc::Media> media() {
    return {
        {.Kind = Kind::Audio,
         .Sends = true,
         .Receives = true,
         .Codecs = {{111, "opus", 48'000, 2, "minptime=10;useinbandfec=1"}, {0, "PCMU", 8000}}},
        {.Kind = Kind::Video,
         .Receives = true,
         .Codecs = {{.PayloadType = 102,
                     .Name = "H264",
                     .ClockRate = rtp::VideoClockRate,
                     .Parameters =
                         "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=640029",
                     .Feedback = {"goog-remb", "ccm fir", "nack", "nack pli"}},
                    {103, "rtx", rtp::VideoClockRate, 0, "apt=102"}}},
    };
}

// The setting is a comma-separated list, and spaces around a host are dropped: "a, b" gives
// "stun:a" and "stun:b".
webrtc::Server stunServers() {
    webrtc::Server server;
    const auto hosts = setting::STUN.Get();
    for (const auto host : Split(hosts, ',')) server.URLs.push_back(Format("stun:{}", Trim(host)));
    return server;
}

Value streamOptions() { return Value::Object({{"audio_enabled", true}, {"video_enabled", true}}); }

bool isOpus(const webrtc::Track& track) { return SameIgnoringCase(track.Codec, "opus"); }

// A code of 0, or none, is an ordinary end, which Call::end doesn't log. Other codes travel in a
// CloseError, so that the stream can tell which one it was.
Error closeReason(const Value& reason) {
    const auto code = reason["code"].Whole().value_or(0);
    if (code == 0) return ErrLiveClosed;
    return {Format("ring: live view closed by Ring: {} {}", code, OneLine(reason["text"].Text())),
            std::make_shared<CloseError>(code)};
}

}  // namespace

Result<std::unique_ptr<Call>> Call::Dial(const Context& context, Client& client,
                                         const Camera& camera, const hapcam::Sink& sink,
                                         const Logf& logf) {
    if (camera.Settings.LiveViewDisabled) {
        return Error("ring: live view is turned off for this camera");
    }
    TRY(const auto ticket, SignalTicket(context, client));
    TRY(auto conn, client.OpenSocket(Scope(context, dialTimeout), signalURL(ticket)));
    std::unique_ptr<Call> call(new Call(context, camera.ID, std::move(conn), logf));
    // Closes the socket directly and not through Close, which uses the peer: there is none if
    // opening it was what failed.
    if (const auto offered = call->offer(sink); !offered) {
        call->conn->Close();
        return offered.error();
    }
    return call;
}

// `view` and `life` both follow the caller's context, but `life` is the one the call cancels
// itself. Serve compares them to tell a caller who has left from a call that broke.
Call::Call(const Context& context, int64_t id, std::unique_ptr<ws::Conn> conn, Logf logf)
    : id(id),
      dialog(NewHardwareID()),
      conn(std::move(conn)),
      logf(std::move(logf)),
      view(context),
      life(context),
      outbox(maxQueued) {}

Result<void> Call::offer(const hapcam::Sink& sink) {
    TRY(peer, webrtc::Peer::Open(
                  life.Time(),
                  {.Media = media(), .Servers = {stunServers()}, .Handlers = handlers(sink)}));
    TRY(const auto description, peer->Offer());
    return send(
        Scope(life, writeTimeout),
        {"live_view", Value::Object({{"stream_options", streamOptions()}, {"sdp", description}})});
}

webrtc::Handlers Call::handlers(const hapcam::Sink& sink) {
    using webrtc::State;
    return {
        .OnState =
            [this](State state) {
                if (state == State::Disconnected || state == State::Failed ||
                    state == State::Closed) {
                    life.Cancel(Errorf("ring: peer {}", Text(state)));
                }
            },
        .OnCandidate =
            [this](const webrtc::Candidate& own) {
                // Queued, not sent: the outbox is emptied only once Serve runs, so candidates
                // found while the offer is being made follow it and don't overtake it.
                outbox.Offer(
                    {"ice", Value::Object({{"ice", own.Text}, {"mlineindex", own.SectionIndex}})});
            },
        .OnTrack =
            [this](const webrtc::Track& track) {
                // A decoder can't start without a key frame, so one is requested as soon as the
                // video track appears.
                if (track.Kind == Kind::Video) return KeyFrame();
                // Other audio gets a log line here, and its packets are dropped below.
                if (isOpus(track)) return;
                log(Format("audio is audio/{}, not Opus; no sound", OneLine(track.Codec)));
            },
        .OnPacket =
            [sink](const webrtc::Track& track, const rtp::Packet& packet) {
                if (track.Kind == Kind::Video && sink.Video) sink.Video(packet);
                if (track.Kind == Kind::Audio && sink.Audio && isOpus(track)) sink.Audio(packet);
            },
    };
}

void Call::Close() {
    // Must come before the peer is closed. Otherwise OnState would cancel first with "peer
    // closed", and an ordinary close would be logged as a failure.
    life.Cancel(ErrLiveClosed);
    peer->Close();
}

void Call::Talk(const rtp::Packet& packet) {
    // The exchange lets only the first packet queue this message, even if several threads talk at
    // once.
    if (!speakerOn.exchange(true)) {
        outbox.Offer({"camera_options", Value::Object({{"stealth_mode", false}})});
    }
    (void)peer->Send(Kind::Audio, packet);  // speech before the connection is lost
}

Error Call::Serve() {
    {
        // The inner block ends the worker before end() says goodbye, so the reading loop is
        // finished by the time the socket and the peer are closed.
        const Worker reader(life, "ring signalling",
                            [this](const Context& own) { life.Cancel(read(own)); });
        life.Cancel(sendQueued());
    }
    // If the caller has left, the call counts as closed normally, whatever error a loop met on the
    // way out.
    return end(view.Ended() ? Error(ErrLiveClosed) : life.Cause());
}

Error Call::end(const Error& why) {
    if (!Is(why, ErrLiveClosed)) log(why.Text());
    // `life` has ended by now and would stop the write at once, so the goodbye uses a detached
    // context. Its 500 ms limit keeps a dead connection from holding up the close.
    const auto reason = Value::Object({{"code", 0}, {"text", ""}});
    (void)send(Scope(life.Detached(), goodbyeTimeout),
               {"close", Value::Object({{"reason", reason}})});
    conn->Close();
    peer->Close();
    return why;
}

// These two run until something fails.

Error Call::sendQueued() {
    const auto now = [&] { return life.Time().Now().Mono; };
    for (auto nextPing = now() + pingPeriod;;) {
        // Waits for a message until the next ping is due. Sending a message doesn't move that
        // time: after one taken 3 s into the 5 s period, the next wait is 2 s. Getting nothing
        // means that the ping is due.
        TRY(auto next, outbox.PopFor(life, nextPing - now()));
        if (!next) nextPing = now() + pingPeriod;
        TRY(send(Scope(life, writeTimeout), next.value_or(message{"ping"})));
    }
}

Error Call::read(const Context& context) {
    ws::Heartbeat reader(context.Time(), *conn,
                         {heartbeatPeriod, maxSilence, Error("ring: no answer to pings")});
    for (;;) {
        TRY(const auto received, reader.Read(context));
        // Text that isn't JSON becomes an empty value, whose method matches nothing in handle, so
        // it is skipped and the call goes on.
        const auto parsed = json::Parse(received.Payload).value_or(Value());
        TRY(handle(parsed["method"].Text(), parsed["body"]));
    }
}

Result<void> Call::handle(std::string_view method, const Value& body) {
    if (!isOurs(method, body)) return {};
    if (method == "sdp") return accept(body["sdp"].Text());
    // Returned as an error because that is what ends the reading loop.
    if (method == "close") return closeReason(body["reason"]);
    if (method == "ping") outbox.Offer({"pong"});
    if (method == "ice" && !body["ice"].Text().empty()) {
        const auto added = peer->AddCandidate(body["ice"].Text());
        // A bad candidate is only logged, since another one may still connect.
        if (!added) log("candidate: " + OneLine(added.error().Text()));
    }
    if (method == "notification") {
        const auto text = OneLine(body["text"].Text());
        if (!text.empty() && text != "camera_connected") log(text);
    }
    return {};
}

// The call adopts the first session that Ring names for this camera.
bool Call::isOurs(std::string_view method, const Value& body) {
    // A message without a camera id counts as this camera's.
    const auto camera = body["doorbot_id"].Whole().value_or(0);
    if (camera != 0 && camera != id) return false;

    const auto& named = body["session_id"].Text();
    const MutexLock lock(mutex);
    if (session.empty() && (method == "session_created" || method == "session_started")) {
        session = named;
    }
    // Once session "A" is adopted, a message naming "B" is dropped, while one that names no
    // session still passes. Before that, any session passes.
    return named.empty() || session.empty() || named == session;
}

Result<void> Call::accept(const std::string& answer) {
    // A repeated answer is ignored, so the peer is given one answer and the session is activated
    // once.
    if (std::exchange(answered, true)) return {};
    TRY(peer->Accept(answer));
    outbox.Offer({"activate_session"});
    outbox.Offer({"stream_options", streamOptions()});
    return {};
}

Result<void> Call::send(const Context& context, message sent) {
    sent.body.Set("doorbot_id", id);
    {
        const MutexLock lock(mutex);
        // The session is added when a message is sent, not when it is queued, so one queued before
        // Ring named the session can still carry it. The lock ends with this block, so a slow
        // write doesn't block isOurs on the reading thread.
        if (!session.empty()) sent.body.Set("session_id", session);
    }
    const auto whole = Value::Object(
        {{"method", sent.method}, {"dialog_id", dialog}, {"body", std::move(sent.body)}});
    return conn->WriteText(context, json::Encode(whole));
}

void Call::log(const std::string& line) const { logf("ring {}: {}", id, line); }

namespace {

constexpr int maxCalls = 3;
constexpr auto betweenCalls = std::chrono::seconds(2);
constexpr int cameraDidNotJoin = 8;

class view final : public hapcam::Stream {
public:
    view(const Context& context, Dialer dial, std::string name, Logf logf)
        : dial(std::move(dial)), name(std::move(name)), logf(std::move(logf)), life(context) {}
    ~view() override { Close(); }

    Result<void> Start() {
        // The first call is dialled on the caller's thread, so its failure is returned from Watch
        // and no thread is started.
        TRY(nextCall());
        thread = Thread("ring live view", [this] {
            // Catches exceptions: a call may be unable to start its threads.
            RunCaught(logf, Format("ring {}: live view", name), [this] { life.Cancel(serve()); });
            // Needed if serve threw: the cancel inside was then never reached, and Done would not
            // end.
            life.Cancel();
        });
        return {};
    }

    // A call that is still being dialled fails, because its context has ended.
    void Close() override {
        // Cancelled before the call is closed, so that a wait between calls or a new dial stops as
        // well.
        life.Cancel(ErrLiveClosed);
        // There is no call yet if the first dial failed and the destructor brought us here.
        if (const auto call = current()) call->Close();
    }
    Context Done() const override { return life; }
    void KeyFrame() override { current()->KeyFrame(); }
    void Talk(const rtp::Packet& packet) override { current()->Talk(packet); }

private:
    Error serve() {
        for (int calls = 1;; calls++) {
            auto why = current()->Serve();
            const auto* closed = As<CloseError>(why);
            // The count includes the first call, so 3 allows two more dials. Any other reason to
            // end, an ordinary close among them, is final.
            if (calls == maxCalls || closed == nullptr || closed->Code != cameraDidNotJoin) {
                return why;
            }
            logf("ring {}: the camera didn't join the live view; asking again ({} of {})", name,
                 calls + 1, maxCalls);
            if (!Sleep(life, betweenCalls)) return life.Cause();
            if (const auto dialled = nextCall(); !dialled) {
                // A dial that failed because the stream was closed isn't worth a log line.
                if (!life.Ended()) logf("ring {}: live view: {}", name, dialled.error());
                return dialled.error();
            }
        }
    }

    Result<void> nextCall() {
        // Dialled without the lock, so KeyFrame, Talk and Close needn't wait for the network.
        TRY(std::shared_ptr<Call> next, dial(life));
        const MutexLock lock(mutex);
        call.swap(next);  // the old call is destroyed after the lock is released
        return {};
    }

    // Returns a shared pointer so that a call in use survives being replaced by nextCall. It isn't
    // null once Start has succeeded, and KeyFrame and Talk rely on that.
    std::shared_ptr<Call> current() {
        const MutexLock lock(mutex);
        return call;
    }

    const Dialer dial;
    const std::string name;
    const Logf logf;
    Scope life;

    Mutex mutex;
    std::shared_ptr<Call> call GUARDED_BY(mutex);

    // Declared last and so destroyed first, while the members that its function uses still exist.
    Thread thread;
};

}  // namespace

Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context, Dialer dial, std::string name,
                                              Logf logf) {
    auto made = std::make_unique<view>(context, std::move(dial), std::move(name), std::move(logf));
    TRY(made->Start());
    return std::unique_ptr<hapcam::Stream>(std::move(made));
}

}  // namespace tarnwel::ring
