/*
 * Carries the camera's picture and sound to one remote viewer over WebRTC, encrypting each frame
 * before it is sent. `offer` makes the peer, the keys and the two tracks, and must succeed before
 * the rest can use them. `run` then waits for the connection, starts the driver's stream with
 * callbacks that write to the tracks, and asks for key frames until the view ends. Its waits hang
 * on `life`, so cancelling that from any thread ends the view.
 */
#include "internal/hapcam/remote_view.h"

#include "base/text.h"
#include "platform/crypto/random.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr Duration gatherTimeout = 5s;
constexpr Duration connectTimeout = 60s;
constexpr size_t baseKeySize = 32;
// SFrame writes a key number this large into the header as octets of its own, two for 256, so it
// adds to the size of each frame.
constexpr uint64_t keyID = 256;
constexpr size_t maxTalkKeys = 256;

camera::SessionID randomID() {
    camera::SessionID id{};
    crypto::SystemRandom().Fill(id);
    return id;
}

std::vector<webrtc::Media> sentMedia() {
    const sdp::Codec h265{h265PayloadType,
                          "H265",
                          rtp::VideoClockRate,
                          0,
                          "profile-id=1;tier-flag=0;level-id=153;tx-mode=SRST",
                          {"nack", "nack pli", "ccm fir"}};
    // Opus is announced with 48000 Hz and two channels whatever is sent. It is `stereo=0` that
    // says the sound is mono.
    const sdp::Codec opus{opusPayloadType,
                          "opus",
                          48000,
                          2,
                          "minptime=20;useinbandfec=1;stereo=0;sprop-stereo=0",
                          {}};
    return {{.Kind = webrtc::Kind::Video, .Sends = true, .Codecs = {h265}},
            {.Kind = webrtc::Kind::Audio, .Sends = true, .Codecs = {opus}}};
}

}  // namespace

remoteView::remoteView(cameraCore& core, const Secure& settings, const hap::Session& viewer)
    : id(randomID()),
      controller(viewer.Controller),
      core(core),
      settings(settings),
      life(viewer.Paired(core.clock)) {}

Result<camera::Offer> remoteView::offer() {
    // The peer comes first, since `track` derives each key from the SSRC that the peer chose.
    TRY(peer, webrtc::Peer::Open(core.clock, config()));
    Bytes baseKey(baseKeySize);
    crypto::SystemRandom().Fill(baseKey);
    TRY(video, track(webrtc::Kind::Video, sframe::Suite::Aes256CtrSha512Tag80, baseKey));
    // Sound has many small frames, so it gets the short tag of 32 bits, where video has 80.
    TRY(audio, track(webrtc::Kind::Audio, sframe::Suite::Aes256CtrSha512Tag32, baseKey));

    TRY(peer->Offer());
    camera::Offer made{.Session = id, .SFrame = camera::SFrameKey{baseKey, keyID}};
    for (const auto& found : peer->AwaitCandidates(Scope(life, gatherTimeout))) {
        made.Candidates.push_back({found.Text, found.Mid, found.SectionIndex});
    }
    if (made.Candidates.empty()) return Error("no ICE candidates");
    made.SDP = addRID(peer->LocalDescription(), settings);
    // The limit starts only now, so the time spent gathering doesn't count. The viewer can't
    // connect without this offer, so `ClearLimit` can't come before it.
    life.SetLimit(connectTimeout, Error("the viewer never connected"));
    return made;
}

webrtc::Config remoteView::config() {
    return {.Media = sentMedia(),
            .OnlyIPv4 = true,
            .Handlers = {.OnState = [this](webrtc::State state) { stateChanged(state); },
                         .OnKeyFrameRequest = [this] { keyFrameWanted.Set(); }}};
}

Result<std::unique_ptr<protectedTrack>> remoteView::track(webrtc::Kind kind, sframe::Suite suite,
                                                          ByteView baseKey) {
    // Both streams share the base key and the key number, and the SSRC makes their keys differ.
    TRY(auto key, sframe::NewKey(suite, keyID, sframe::StreamBaseKey(baseKey, peer->SSRC(kind))));
    return std::make_unique<protectedTrack>(
        std::move(key),
        [this, kind](const rtp::Packet& packet) { return peer->Send(kind, packet); });
}

void remoteView::stateChanged(webrtc::State state) {
    switch (state) {
        case webrtc::State::Connected:
            // Without this, a connected view would still end when the 60 s are over.
            life.ClearLimit();
            connected.Set();
            break;
        // There is no waiting for a reconnection: the first loss ends the view for good.
        case webrtc::State::Disconnected: life.Cancel(Error("the viewer went away")); break;
        case webrtc::State::Failed: life.Cancel(Error("the connection failed")); break;
        case webrtc::State::Closed: life.Cancel(Error("the connection closed")); break;
        case webrtc::State::New:
        case webrtc::State::Connecting: break;
    }
}

void remoteView::run(const Stop& stop) {
    auto started = connected.Wait(life) ? core.source.Live(life, sink()) : life.Cause();
    if (!started) {
        // If `life` has ended, its cause becomes the reason that `end` logs. Only a failure of the
        // driver itself needs a line here.
        if (!life.Ended()) core.logf("camera remote view: {}", started.error());
        stop(reasonOr(ending::notStarted));
        peer->Close();
        return;
    }
    Stream& stream = **started;
    log(" connected");
    watch(stream);
    // The reason is settled before the peer is closed. Otherwise the state `Closed` could become
    // the cause and hide that the camera ended the stream.
    stop(reasonOr(ending::endedByCamera));
    peer->Close();
    stream.Close();
    core.refreshPicture();
}

void remoteView::watch(Stream& stream) {
    Scope watching(life);
    // The end of the stream cancels only `watching`. `life` stays live, and that is how `reasonOr`
    // knows that the camera ended it.
    const EndHook withStream(stream.Done(), [&] { watching.Cancel(); });
    const auto now = [&] { return core.clock.Now().Mono; };
    while (!watching.Ended()) {
        const auto asked = now();
        const Scope period(watching, keyFramePeriod);
        // A request that comes within `minKeyFrameGap` of the last key frame is dropped, not
        // postponed. A later one, or the end of the period, leaves the inner loop, and the outer
        // one asks the driver again.
        stream.KeyFrame();
        while (keyFrameWanted.Wait(period) && now() - asked < minKeyFrameGap) continue;
    }
}

std::string remoteView::reasonOr(const char* own) const {
    return life.Ended() ? life.Cause().Text() : own;
}

void remoteView::end(const std::string& reason) {
    life.Cancel();
    log(Format(" ended ({}), {} frames", reason, video->frames()));
}

Sink remoteView::sink() {
    Sink sink{.Width = settings.Width, .Height = settings.Height, .Kbps = settings.Kbps};
    sink.H265 = [this](ByteView accessUnit, uint32_t timestamp) {
        // A driver's thread may still deliver a picture after the end, so each callback checks
        // `life`. The marker is always set, since an access unit is a whole picture.
        if (!life.Ended()) write(*video, lengthPrefixed(accessUnit), timestamp, /*marker=*/true);
    };
    sink.Audio = [this](const rtp::Packet& packet) {
        if (life.Ended() || core.micOff) return;
        write(*audio, packet.Payload, packet.Timestamp, packet.Marker);
    };
    return sink;
}

void remoteView::write(protectedTrack& to, ByteView frame, uint32_t timestamp, bool marker) const {
    // A picture that held only delimiters is empty by now, and is neither sent nor counted.
    if (frame.empty()) return;
    if (const auto sent = to.write(frame, timestamp, marker); !sent)
        log(Format(": {}", sent.error()));
}

camera::SessionResult remoteView::takeAnswer(const camera::Answer& answer, const Stop& stop) {
    // The exchange lets one of two simultaneous answers through. A failed answer also uses up the
    // only try.
    if (answered.exchange(true)) return camera::SessionResult::Failed;
    if (const auto taken = peer->Accept(answer.SDP); !taken) {
        log(Format(": the answer: {}", taken.error()));
        stop("its answer didn't apply");
        return camera::SessionResult::Failed;
    }
    for (const auto& candidate : answer.Candidates) {
        if (candidate.Candidate.empty()) continue;
        const auto added = peer->AddCandidate(candidate.Candidate);
        if (!added) log(Format(": a candidate: {}", added.error()));
    }
    return camera::SessionResult::Success;
}

Result<std::string> remoteView::answer(const camera::Reoffer& request) {
    auto description = peer->Answer(request.SDP);
    if (!description) log(Format(": the new offer: {}", description.error()));
    return description;
}

void remoteView::updateKeys(const camera::SessionUpdate& update) {
    // The cap keeps a controller from growing the set without limit; further ids are ignored.
    // Removals come last, so an id in both lists ends up absent.
    MutexLock lock(mutex);
    for (const auto& key : update.Add) {
        if (talkKeys.size() < maxTalkKeys) talkKeys.insert(key.KID);
    }
    for (const auto removed : update.Remove) talkKeys.erase(removed);
    const auto count = talkKeys.size();
    lock.Unlock();
    log(Format(": {} talk-back keys", count));
}

void remoteView::log(std::string_view text) const {
    core.logf("camera: remote view {}{}", Hex(id), text);
}

}  // namespace tarnwel::hapcam
