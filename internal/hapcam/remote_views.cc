/*
 * Offers the camera to remote viewers through a HAP service and runs up to six views at once. A
 * solicitation reserves a place, makes a `remoteView`, gathers its offer and starts a thread for
 * it; later requests find the view by its session id. That thread plays the view, takes it off the
 * list and closes it. The list, the reserved places and the published count change under one
 * mutex. Whoever takes a view off the list calls its `end`, and does so after unlocking, so each
 * end is logged once.
 */
#include "internal/hapcam/remote_views.h"

#include <set>

#include "base/fair_share.h"
#include "base/text.h"
#include "base/wait.h"
#include "homekit/hap/makers.h"
#include "media/webrtc/peer.h"
#include "platform/crypto/random.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;
using enum camera::SessionResult;

constexpr size_t maxViews = 6;
constexpr Duration gatherTimeout = 5s;
constexpr Duration connectTimeout = 60s;
// One base key serves both streams. `track` derives a key of its own for each.
constexpr size_t baseKeySize = 32;
constexpr uint64_t keyID = 256;
constexpr size_t maxTalkKeys = 256;

namespace point {
constexpr hap::TypeCode solicitOffer = "8053";
constexpr hap::TypeCode provideAnswer = "8054";
constexpr hap::TypeCode control = "8056";
constexpr hap::TypeCode reoffer = "8058";
constexpr hap::TypeCode updateSession = "805C";
}  // namespace point

Bytes refusal(camera::OfferStatus status) { return camera::Offer{.Status = status}.Encode(); }

camera::SessionID randomID() {
    camera::SessionID id{};
    crypto::SystemRandom().Fill(id);
    return id;
}

std::vector<webrtc::Media> sentMedia() {
    // The feedback types let the viewer ask for lost packets again and for a new key frame, which
    // arrives at `OnKeyFrameRequest`.
    const sdp::Codec h265{h265PayloadType,
                          "H265",
                          rtp::VideoClockRate,
                          0,
                          "profile-id=1;tier-flag=0;level-id=153;tx-mode=SRST",
                          {"nack", "nack pli", "ccm fir"}};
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

// One remote viewer, from our offer to the end. The driver's threads send the media. The peer's
// thread only sets flags, and the thread in `play` acts on them.
//
// Any thread may call it after `offer` has succeeded.
class remoteView {
public:
    // The core and the settings must outlive it. It ends when the viewer's pairing is removed.
    remoteView(cameraCore& core, const Secure& settings, const hap::Session& viewer)
        : id(randomID()),
          controller(viewer.Controller),
          core(core),
          settings(settings),
          life(viewer.Paired(core.clock)) {}

    // Opens the connection and gathers candidates. The viewer then has 60 s to connect.
    Result<camera::Offer> offer() {
        // From here on the peer may call the handlers in `config`, which use this view. The other
        // members therefore have to outlive it.
        TRY(peer, webrtc::Peer::Open(core.clock, config()));
        Bytes baseKey(baseKeySize);
        crypto::SystemRandom().Fill(baseKey);
        TRY(video, track(webrtc::Kind::Video, sframe::Suite::Aes256CtrSha512Tag80, baseKey));
        TRY(audio, track(webrtc::Kind::Audio, sframe::Suite::Aes256CtrSha512Tag32, baseKey));

        TRY(peer->Offer());
        camera::Offer made{.Session = id, .SFrame = camera::SFrameKey{baseKey, keyID}};
        // Gathering stops after 5 s, or sooner if the view ends, for example because its pairing
        // was removed. What was found by then goes into the offer.
        for (const auto& found : peer->AwaitCandidates(Scope(life, gatherTimeout))) {
            made.Candidates.push_back({found.Text, found.Mid, found.SectionIndex});
        }
        // Without a candidate the viewer would have no address to try, and the view would hold its
        // place for 60 s in vain.
        if (made.Candidates.empty()) return Error("no ICE candidates");
        made.SDP = addRID(peer->LocalDescription(), settings);
        life.SetLimit(connectTimeout, Error("the viewer never connected"));
        return made;
    }

    // Returns the reason when the view is to end or has ended. Then call `end`, unless somebody
    // has, and `close`.
    std::string play() {
        // `Wait` fails when `life` ends first, and then the cause stands in for the stream's
        // error. So one check covers a viewer that never came, a view that was ended and a driver
        // that failed.
        auto started = connected.Wait(life) ? core.source.Live(life, sink()) : life.Cause();
        if (!started) {
            // The cause of an ended `life` is returned as the reason and logged by `end`. Only an
            // error of the driver would be lost without this line.
            if (!life.Ended()) core.logf("camera remote view: {}", started.error());
            return reasonOr(ending::notStarted);
        }
        stream = *std::move(started);
        log(" connected");
        watch(*stream);
        return reasonOr(ending::endedByCamera);
    }

    // Closes the connection and the driver's stream, on the thread of `play`.
    void close() {
        // This also works if `play` failed or never got a stream. Releasing the stream stops the
        // callbacks in `sink`, which hold a bare pointer to this view, so it has to happen before
        // the view goes.
        peer->Close();
        if (!stream) return;
        stream.reset();
        core.pictureChanged();
    }

    // Call it once. It logs the end and doesn't wait for `play`.
    void end(const std::string& reason) {
        // This wakes `play` from whatever it waits for. If `play` ended by itself, it changes
        // nothing.
        life.Cancel();
        log(Format(" ended ({}), {} frames", reason, video->frames()));
    }

    // Requests by the controller. Failures are logged.

    camera::SessionResult takeAnswer(const camera::Answer& answer) {
        // Only the first answer counts, even if it fails or two arrive together.
        if (answered.exchange(true)) return Failed;
        if (const auto taken = peer->Accept(answer.SDP); !taken) {
            log(Format(": the answer: {}", taken.error()));
            // This wakes `play`, whose thread takes the view off the list with this text as the
            // reason. The controller gets its answer without waiting for that.
            life.Cancel(Error("its answer didn't apply"));
            return Failed;
        }
        for (const auto& candidate : answer.Candidates) {
            // In WebRTC an empty candidate only says that no more will come.
            if (candidate.Candidate.empty()) continue;
            const auto added = peer->AddCandidate(candidate.Candidate);
            // One bad candidate doesn't fail the answer, since another may still connect.
            if (!added) log(Format(": a candidate: {}", added.error()));
        }
        return Success;
    }

    Result<std::string> answer(const camera::Reoffer& request) {
        auto description = peer->Answer(request.SDP);
        if (!description) log(Format(": the new offer: {}", description.error()));
        return description;
    }

    void updateKeys(const camera::SessionUpdate& update) {
        // Several requests may update the keys at once. The count is taken under the lock, and the
        // line is logged after it.
        MutexLock lock(mutex);
        for (const auto& key : update.Add) {
            if (talkKeys.size() < maxTalkKeys) talkKeys.insert(key.KID);
        }
        for (const auto removed : update.Remove) talkKeys.erase(removed);
        const auto count = talkKeys.size();
        lock.Unlock();
        log(Format(": {} talk-back keys", count));
    }

    // Adds the view's name.
    void log(std::string_view text) const { core.logf("camera: remote view {}{}", Hex(id), text); }

    const camera::SessionID id;
    const std::string controller;

private:
    webrtc::Config config() {
        return {.Media = sentMedia(),
                .OnlyIPv4 = true,
                .Handlers = {.OnState = [this](webrtc::State state) { stateChanged(state); },
                             .OnKeyFrameRequest = [this] { keyFrameWanted.Set(); }}};
    }

    Result<std::unique_ptr<protectedTrack>> track(webrtc::Kind kind, sframe::Suite suite,
                                                  ByteView baseKey) {
        // The SSRC goes into the key, so equal frame counters in the two streams never meet the
        // same key.
        TRY(auto key,
            sframe::NewKey(suite, keyID, sframe::StreamBaseKey(baseKey, peer->SSRC(kind))));
        return std::make_unique<protectedTrack>(
            std::move(key),
            [this, kind](const rtp::Packet& packet) { return peer->Send(kind, packet); });
    }

    void stateChanged(webrtc::State state) {
        switch (state) {
            case webrtc::State::Connected:
                // The limit of 60 s is for connecting only. Left in place, it would end a view
                // that works.
                life.ClearLimit();
                connected.Set();
                break;
            // Each of these texts becomes the reason in the log, by way of `reasonOr`.
            case webrtc::State::Disconnected: life.Cancel(Error("the viewer went away")); break;
            case webrtc::State::Failed: life.Cancel(Error("the connection failed")); break;
            case webrtc::State::Closed: life.Cancel(Error("the connection closed")); break;
            case webrtc::State::New:
            case webrtc::State::Connecting: break;
        }
    }

    // The driver calls these functions on its own threads, possibly until the stream is released.
    Sink sink() {
        Sink sink{.Width = settings.Width, .Height = settings.Height, .Kbps = settings.Kbps};
        sink.H265 = [this](ByteView accessUnit, uint32_t timestamp) {
            if (!life.Ended())
                write(*video, lengthPrefixed(accessUnit), timestamp, /*marker=*/true);
        };
        sink.Audio = [this](const rtp::Packet& packet) {
            // While the microphone is off, its packets are dropped here and the stream runs on, so
            // the sound returns as soon as it is switched on.
            if (life.Ended() || core.micOff) return;
            write(*audio, packet.Payload, packet.Timestamp, packet.Marker);
        };
        return sink;
    }

    void write(protectedTrack& to, ByteView frame, uint32_t timestamp, bool marker) const {
        // `lengthPrefixed` leaves nothing of a picture that held only delimiters.
        if (frame.empty()) return;
        if (const auto sent = to.write(frame, timestamp, marker); !sent)
            log(Format(": {}", sent.error()));
    }

    void watch(Stream& stream) {
        // A scope within `life`: it ends with the view, and also with the stream. In the second
        // case `life` is still live, so `play` reports that the camera ended it.
        Scope watching(life);
        const EndHook withStream(stream.Done(), [&] { watching.Cancel(); });
        const auto now = [&] { return core.clock.Now().Mono; };
        // Each turn asks for one key frame, the first one at once, so that a new viewer gets a
        // picture. Then it waits for a request or the end of the period. Requests within
        // `minKeyFrameGap` of the last key frame are used up without effect, so an eager viewer
        // can't flood the camera with them.
        while (!watching.Ended()) {
            const auto asked = now();
            const Scope period(watching, keyFramePeriod);
            stream.KeyFrame();
            while (keyFrameWanted.Wait(period) && now() - asked < minKeyFrameGap) continue;
        }
    }

    std::string reasonOr(const char* own) const { return life.Ended() ? life.Cause().Text() : own; }

    cameraCore& core;
    const Secure& settings;
    Scope life;  // the text of its cause is the reason for the end
    Signal connected;
    Signal keyFrameWanted;
    std::atomic<bool> answered = false;

    Mutex mutex;
    std::set<uint64_t> talkKeys GUARDED_BY(mutex);  // only the ids, since we receive nothing

    std::unique_ptr<Stream> stream;  // only for the thread of `play`
    std::unique_ptr<protectedTrack> video;
    std::unique_ptr<protectedTrack> audio;
    std::unique_ptr<webrtc::Peer> peer;  // last, since its handlers use the other members
};

remoteViews::remoteViews(cameraCore& core, const Secure& settings,
                         std::function<camera::OfferStatus()> allowed)
    : core(core),
      settings(settings),
      allowed(std::move(allowed)),
      count(hap::WebRTCActiveSessions()) {}

// The views' threads call back into this object, so they have to be told to finish before it goes.
remoteViews::~remoteViews() { stopAll(ending::helperStopped); }

template <class Request>
hap::CharacteristicPtr remoteViews::controlPoint(hap::TypeCode type,
                                                 Result<Request> (*parse)(ByteView),
                                                 Bytes (remoteViews::*handle)(const Request&)) {
    auto made = hap::WebRTCControl(type);
    made->OnWrite = [this, parse, handle](const hap::Value& written) -> Result<hap::Value> {
        // A request that can't be parsed fails the write itself, and no handler sees it. Other
        // failures are reported in the status that the handler returns.
        TRY(const auto request, parseWritten(written, parse));
        return hap::Value((this->*handle)(request));
    };
    return made;
}

hap::ServicePtr remoteViews::buildService(const crypto::Uuid& sensor, const Bytes& videoTiers,
                                          const Bytes& audioTiers) {
    return hap::NewService(
        hap::service::CameraWebRTCStreamManagement,
        {
            hap::SensorUUID(sensor),
            onSwitch(hap::StreamingEnabled(), [this](bool written) { on = written; }),
            count,
            controlPoint(point::provideAnswer, camera::ParseAnswer, &remoteViews::provideAnswer),
            controlPoint(point::reoffer, camera::ParseReoffer, &remoteViews::reoffer),
            solicitationPoint(),
            controlPoint(point::control, camera::ParseWebRTCControl, &remoteViews::control),
            hap::WebRTCSupportedAudio(audioTiers),
            hap::WebRTCSupportedVideo(videoTiers),
            controlPoint(point::updateSession, camera::ParseSessionUpdate,
                         &remoteViews::updateSession),
        });
}

// Frames are encrypted whether or not the controller asks for it.
hap::CharacteristicPtr remoteViews::solicitationPoint() {
    auto made = hap::WebRTCControl(point::solicitOffer);
    made->AnswersEachWriter = true;
    made->OnWrite = [this](const hap::Value& written,
                           const hap::Session& writer) -> Result<hap::Value> {
        // The request only has to be well formed. Nothing in it changes the offer.
        TRY(parseWritten(written, camera::ParseSolicitOffer));
        return hap::Value(solicitOffer(writer));
    };
    return made;
}

Bytes remoteViews::solicitOffer(const hap::Session& viewer) {
    if (const auto status = allowed(); status != camera::OfferStatus::Success)
        return refusal(status);
    if (!on) return refusal(camera::OfferStatus::Unavailable);
    // A full house and a failed connection both tell the controller `Unavailable`. The log has the
    // difference.
    const auto offer =
        reservePlace(viewer.Controller) ? open(viewer) : Errorf("{} already", maxViews);
    if (!offer) {
        core.logf("camera remote view: {}", offer.error());
        return refusal(camera::OfferStatus::Unavailable);
    }
    // Making the offer takes seconds, and the camera may be turned off meanwhile, when `stopAll`
    // can't see the view because it isn't listed yet. So the switch is read again once it is.
    if (core.home.on()) return offer->Encode();
    stop(offer->Session, ending::cameraOff);
    return refusal(camera::OfferStatus::CameraOff);
}

// Takes a place before the view exists, so that offers in the making count too. With 4 views and 2
// reserved places, the next viewer gets in only if `FindPlaceFor` names a view that has to leave.
// The total then stays at 6. After success, `open` must follow, since it gives the reservation
// back.
bool remoteViews::reservePlace(const std::string& controller) {
    MutexLock lock(mutex);
    std::shared_ptr<remoteView> leaving;
    if (views.size() + reserved >= maxViews) {
        const auto place =
            FindPlaceFor(controller, views, [](const auto& one) { return one->controller; });
        if (place == views.end()) return false;
        leaving = *place;
        views.erase(place);
        count->SetValue(views.size());
    }
    reserved++;
    lock.Unlock();
    // The view is off the list already, so nobody else can end it. Its own thread closes the
    // connection later.
    if (leaving) leaving->end("another viewer took its place");
    return true;
}

Result<camera::Offer> remoteViews::open(const hap::Session& viewer) {
    const auto view = std::make_shared<remoteView>(core, settings, viewer);
    // The system may refuse a thread for the connection.
    Result<camera::Offer> offer;
    // An exception must not leave here, or the place would stay reserved forever.
    if (const auto crash = CrashOf([&] { offer = view->offer(); })) {
        offer = Error("hapcam: crashed: " + *crash);
    }
    {
        const MutexLock lock(mutex);
        // The reservation is dropped on failure too. On success the view takes its place under the
        // same lock, so nobody can slip in between and make it seven.
        reserved--;
        if (!offer) return offer;
        views.push_back(view);
        count->SetValue(views.size());
    }
    view->log(" offered");
    // The thread shares ownership, so the view lives until `close` is done, even when it has long
    // left the list.
    const auto run = [this, view] {
        // This reason stays if `play` crashes. The view is still taken off the list and closed.
        std::string reason = ending::helperFailed;
        RunCaught(core.logf, "camera remote view", [&] { reason = view->play(); });
        // The place is free before the connection closes, so a new viewer needn't wait for it. If
        // somebody else ended the view, `stop` finds nothing and logs nothing.
        stop(view->id, reason);
        view->close();
    };
    if (threads.Start("remote view", run)) return offer;
    // Nobody will call `play` or `close` now. `stop` frees the place, and the peer goes with the
    // last reference to the view.
    stop(view->id, ending::helperFailed);
    return Error("couldn't start a thread");
}

Bytes remoteViews::provideAnswer(const camera::Answer& answer) {
    // The shared pointer keeps the view alive during the request, even if another thread ends it
    // meanwhile.
    const auto view = find(answer.Session);
    return camera::SessionStatus(answer.Session, view ? view->takeAnswer(answer) : UnknownSession);
}

Bytes remoteViews::reoffer(const camera::Reoffer& request) {
    const auto view = find(request.Session);
    if (!view) return camera::ReofferAnswer(request.Session, "", UnknownSession);
    const auto answer = view->answer(request);
    return camera::ReofferAnswer(request.Session, answer.value_or(""), answer ? Success : Failed);
}

Bytes remoteViews::updateSession(const camera::SessionUpdate& update) {
    const auto view = find(update.Session);
    if (view) view->updateKeys(update);
    return camera::SessionStatus(update.Session, view ? Success : UnknownSession);
}

Bytes remoteViews::control(const camera::WebRTCControl& request) {
    if (!find(request.Session)) return camera::SessionStatus(request.Session, UnknownSession);
    const bool ends = request.Command == camera::WebRTCCommand::End;
    // The status is `Success` even if the view ended by itself since `find`, since it is gone
    // either way. Other commands change nothing and fail.
    if (ends) stop(request.Session, ending::closedByHome);
    return camera::SessionStatus(request.Session, ends ? Success : Failed);
}

std::shared_ptr<remoteView> remoteViews::find(const camera::SessionID& id) const {
    const MutexLock lock(mutex);
    const auto found = std::ranges::find(views, id, &remoteView::id);
    return found != views.end() ? *found : nullptr;
}

// Offers that are still being made have only a reservation and don't count here.
bool remoteViews::any() const {
    const MutexLock lock(mutex);
    return !views.empty();
}

void remoteViews::stop(const camera::SessionID& id, const std::string& reason) {
    // `find` locks the mutex itself, so it comes before the lock. Another thread may take the view
    // in between, and therefore the result of `erase` decides who calls `end`. An unknown id gives
    // null, which matches no view.
    const auto leaving = find(id);
    MutexLock lock(mutex);
    const bool taken = std::erase(views, leaving) > 0;
    count->SetValue(views.size());
    lock.Unlock();
    if (taken) leaving->end(reason);
}

void remoteViews::stopAll(const std::string& reason) {
    MutexLock lock(mutex);
    // Emptying the list in one step makes this thread the only one to end these views. When their
    // threads call `stop` later, they find nothing.
    const auto all = std::exchange(views, {});
    count->SetValue(0);
    lock.Unlock();
    for (const auto& view : all) view->end(reason);
}

}  // namespace tarnwel::hapcam
