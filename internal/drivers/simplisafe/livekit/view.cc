/*
 * Watches a LiveKit room over a socket that is already open. Watch starts two threads and waits
 * for the first video packet: one thread parses what the server sends and queues it, the other
 * answers offers, trades candidates, pings and passes on requests for key frames. Any handler that
 * returns an error ends the conversation, and that error becomes the cause of `life`, which Done
 * returns. A second join replaces the peer while the stream goes on.
 */
#include "internal/drivers/simplisafe/livekit/view.h"

#include <variant>

#include "base/text.h"
#include "base/threads.h"
#include "base/wait.h"
#include "internal/drivers/simplisafe/livekit/signal.h"
#include "media/webrtc/peer.h"
#include "platform/json/value.h"

// One thread holds the conversation: it owns the peer, writes to the socket, and gets everything
// else from its inbox. So our candidates always follow our answer, and neither the peer's thread
// nor a caller ever waits for the network. Media goes straight from the peer's thread to the sink.
namespace tarnwel::simplisafe::livekit {
namespace {

using namespace std::chrono_literals;

// Tells our own Close from all other ends; hangUp says goodbye to the room only after this one.
constexpr ErrorKind errLeft{"simplisafe: live view: closed"};  // closed by us

constexpr Duration firstVideoTimeout = 30s;
constexpr Duration rejoinTimeout = 5s;
// Close joins the thread that says goodbye, so this also bounds how long that message can hold it
// up.
constexpr Duration leaveTimeout = 1s;
constexpr size_t maxInbox = 64;

// What we are ready to receive. The feedback "nack pli" is what lets us ask the camera for a key
// frame.
std::vector<webrtc::Media> receivedMedia() {
    const sdp::Codec h264{
        .PayloadType = 96,
        .Name = "H264",
        .ClockRate = rtp::VideoClockRate,
        .Parameters = "level-asymmetry-allowed=1;packetization-mode=1;profile-level-id=42e01f",
        .Feedback = {"goog-remb", "nack", "nack pli"},
    };
    const sdp::Codec opus{.PayloadType = 111,
                          .Name = "opus",
                          .ClockRate = 48'000,
                          .Channels = 2,
                          .Parameters = "minptime=10;useinbandfec=1"};
    return {{.Kind = webrtc::Kind::Video, .Receives = true, .Codecs = {h264}},
            {.Kind = webrtc::Kind::Audio, .Receives = true, .Codecs = {opus}}};
}

class view final : public hapcam::Stream {
public:
    view(Clock& clock, std::unique_ptr<ws::Conn> socket, hapcam::Sink sink,
         std::vector<net::Address> addresses)
        : socket(std::move(socket)),
          sink(std::move(sink)),
          addresses(std::move(addresses)),
          life(Context::Root(clock)) {}
    ~view() override { Close(); }

    Result<void> start(const Context& context);

    void Close() override {
        // The cause must be set before the join: it wakes both threads and decides whether the
        // room gets a leave message.
        life.Cancel(errLeft);
        threads.Join();
    }
    Context Done() const override { return life; }
    // Only queued, because the peer belongs to the conversation's thread while callers and the
    // peer's own thread come through here.
    void KeyFrame() override { inbox.Offer(keyFrameDue{}); }
    void Talk(const rtp::Packet&) override {}

private:
    struct keyFrameDue {};
    struct broken {
        Error why;
    };
    // A socket's failure queues behind the last messages, because one of them may explain it.
    using Work = std::variant<Response, broken, webrtc::Candidate, keyFrameDue>;

    Error read();
    Error converse();
    Result<Work> nextWork();
    void hangUp();

    Result<void> handle(const Response& response);
    static Result<void> handle(const broken& socket) { return socket.why; }
    Result<void> handle(const webrtc::Candidate& ours);
    Result<void> handle(keyFrameDue);

    Result<void> join(const Join& joined);
    Result<void> addCandidate(std::string_view init);
    webrtc::Handlers handlers();

    const std::unique_ptr<ws::Conn> socket;
    const hapcam::Sink sink;
    const std::vector<net::Address> addresses;
    Scope life;
    Queue<Work> inbox{maxInbox};
    // Set by the first video packet; start waits for it.
    Signal playing;

    // Only the conversation's thread uses these.
    std::unique_ptr<webrtc::Peer> peer;
    Duration pingInterval{};
    // Empty until a join asks for pings; nextWork then waits without a time limit.
    std::optional<MonoTime> nextPing;

    Threads threads;
};

Result<void> view::start(const Context& context) {
    const auto conversation = [this] {
        // In this order, since hangUp looks at the cause that ended `life`.
        life.Cancel(converse());
        hangUp();
    };
    // The reader doesn't end the view itself. It queues its error, and the conversation stops when
    // it gets there.
    const auto reader = [this] { (void)inbox.Push(life, broken{read()}); };
    if (!threads.Start("livekit", conversation) || !threads.Start("livekit read", reader)) {
        return Error("simplisafe: live view: couldn't start a thread");
    }
    // The caller's context limits only the start. The view has a root context of its own and lives
    // on after `context` ends.
    Scope waiting(context, firstVideoTimeout, Error("simplisafe: live view: no video"));
    // Without this hook a room that fails at once would keep the caller waiting for the full 30 s,
    // and the real reason would be lost.
    const EndHook ended(life, [&] { waiting.Cancel(life.Cause()); });
    return playing.Wait(waiting);
}

// Passes messages to the inbox until the socket fails.
Error view::read() {
    while (true) {
        TRY(const auto message, socket->Read(life));
        // Signalling is binary, so anything else is skipped, whereas a binary message that can't
        // be parsed ends the view.
        if (message.Opcode != ws::Opcode::Binary) continue;
        TRY(auto response, ParseResponse(AsBytes(message.Payload)));
        TRY(inbox.Push(life, std::move(response)));
    }
}

// Works through the inbox until something fails.
Error view::converse() {
    while (true) {
        TRY(const auto work, nextWork());
        // Picks the overload of handle for the item. The one for `broken` returns the socket's
        // error and so ends the loop.
        TRY(std::visit([this](const auto& item) { return this->handle(item); }, work));
    }
}

// Sends pings while it waits.
Result<view::Work> view::nextWork() {
    while (nextPing) {
        const auto now = life.Time().Now();
        if (now.Mono >= *nextPing) {
            // Counted from now and not from the time that was missed: with an interval of 20 s, a
            // ping due at 20 s but sent at 65 s is followed by one at 85 s, not by a burst.
            nextPing = now.Mono + pingInterval;
            (void)socket->WriteBinary(life,
                                      PingRequest(now.Wall));  // the reader reports a failure
        }
        // Comes back empty when the next ping is due, and the loop then sends it.
        TRY(auto work, inbox.PopFor(life, *nextPing - life.Time().Now().Mono));
        if (work) return *std::move(work);
    }
    return inbox.Pop(life);
}

void view::hangUp() {
    // `life` has already ended here, so the message needs a detached context with a limit of its
    // own.
    if (Is(life.Cause(), errLeft)) {
        // Ignored: a room that misses this message notices by itself.
        (void)socket->WriteBinary(Scope(life.Detached(), leaveTimeout), LeaveRequest());
    }
    socket->Close();
    peer.reset();
}

Result<void> view::handle(const Response& response) {
    // Joins first, because this creates the peer that the offer and the candidate need.
    if (response.Join) TRY(join(*response.Join));
    if (!peer && (!response.Offer.empty() || !response.Candidate.empty())) {
        return Error("simplisafe: livekit: offer before join");
    }
    if (!response.Offer.empty()) {
        TRY(const auto answer, peer->Answer(response.Offer));
        TRY(socket->WriteBinary(life, AnswerRequest(answer)));
    }
    if (!response.Candidate.empty()) TRY(addCandidate(response.Candidate));
    // Comes last, so the rest of the message is still handled.
    if (response.Leave) return Error("simplisafe: livekit: room closed");
    return {};
}

Result<void> view::handle(const webrtc::Candidate& ours) {
    (void)socket->WriteBinary(life, TrickleRequest(ours));  // the reader reports a failure
    return {};
}

Result<void> view::handle(keyFrameDue) {
    if (peer) peer->RequestKeyFrame();
    return {};
}

Result<void> view::join(const Join& joined) {
    // The old peer goes before the limit is cleared. If it reports its closing on the way out, the
    // limit that onState sets is removed too and can't end the new connection.
    peer.reset();
    life.ClearLimit();
    TRY(peer, webrtc::Peer::Open(life.Time(), {.Media = receivedMedia(),
                                               .Servers = joined.Servers,
                                               .Addresses = addresses,
                                               .Handlers = handlers()}));
    if (joined.PingInterval > 0s) {
        pingInterval = joined.PingInterval;
        nextPing = life.Time().Now().Mono + pingInterval;
    }
    return {};
}

// The peer stores candidates that arrive before the offer.
Result<void> view::addCandidate(std::string_view init) {
    // Text that isn't JSON ends the view, but a candidate that the peer refuses doesn't.
    TRY(const auto candidate, json::Parse(init));
    (void)peer->AddCandidate(candidate["candidate"].Text());  // another may work
    return {};
}

webrtc::Handlers view::handlers() {
    // A room that restarts closes this connection and sends a second join, which may arrive later.
    const auto onState = [this](webrtc::State state) {
        // Other states don't count as a loss. After one of these two, a new join has 5 s: if the
        // connection fails at 100 s, the view ends at 105 s unless join clears the limit.
        if (state != webrtc::State::Failed && state != webrtc::State::Closed) return;
        life.SetLimit(rejoinTimeout, Errorf("simplisafe: livekit: connection {}", Text(state)));
    };
    // `first` belongs to this handler, and each join makes a new one. So every connection asks for
    // a key frame at its first video packet; sound doesn't use it up.
    auto onPacket = [this, first = true](const webrtc::Track& track,
                                         const rtp::Packet& packet) mutable {
        const bool video = track.Kind == webrtc::Kind::Video;
        if (video && std::exchange(first, false)) {
            KeyFrame();
            playing.Set();
        }
        // A sink may leave out either callback; packets of that kind are then dropped.
        if (const auto& deliver = video ? sink.Video : sink.Audio) deliver(packet);
    };
    return {.OnState = onState,
            .OnCandidate = [this](const webrtc::Candidate& ours) { inbox.Offer(ours); },
            .OnPacket = onPacket};
}

}  // namespace

Result<std::unique_ptr<hapcam::Stream>> Watch(const Context& context,
                                              std::unique_ptr<ws::Conn> socket, hapcam::Sink sink,
                                              std::vector<net::Address> addresses) {
    auto watching = std::make_unique<view>(context.Time(), std::move(socket), std::move(sink),
                                           std::move(addresses));
    // On failure the view is destroyed here, and its Close stops both threads before the error
    // reaches the caller.
    TRY(watching->start(context));
    return watching;
}

}  // namespace tarnwel::simplisafe::livekit
