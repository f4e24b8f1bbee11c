/*
 * Fetches a camera's stills and live views from the cloud and presents them, with motion and
 * rings, as one accessory. Both kinds of request first pass ready(), which weighs the last polled
 * record, the alarm's state and the latest motion, and picks FLV or LiveKit. An FLV view runs on
 * its own thread, which demuxes the body and hands the sink H.264 as RTP and sound as AAC or Opus.
 * Polls and events arrive through CameraAccessory and decide what the next request may do.
 */
#include "internal/drivers/simplisafe/camera.h"

#include "base/text.h"
#include "base/threads.h"
#include "base/utf8.h"
#include "internal/drivers/simplisafe/livekit/signal.h"
#include "internal/drivers/simplisafe/livekit/view.h"
#include "media/flv/demuxer.h"
#include "media/rtp/nal.h"
#include "media/transcode/live_sound.h"
#include "platform/crypto/random.h"
#include "platform/websocket/client.h"

namespace tarnwel::simplisafe {
namespace {

using namespace std::chrono_literals;
using View = std::unique_ptr<hapcam::Stream>;

constexpr ErrorKind errLimited{"simplisafe: rate limited; waiting"};

constexpr int usualWidth = 1280;
constexpr Duration motionHold = 5s;
// Inclusive: a request exactly 5 s after the motion still counts the shutter as open, one at 6 s
// doesn't.
constexpr Duration shutterOpenAfterMotion = 5s;
constexpr Duration snapshotLife = 60s;
constexpr Duration batterySnapshotLife = 10min;
constexpr Duration dialTimeout = 20s;
constexpr uint8_t videoPayloadType = 96;
constexpr uint32_t ticksPerMillisecond = rtp::VideoClockRate / 1000;

// An empty status counts as online, so a camera that hasn't been polled yet isn't refused.
bool isOffline(const CameraInfo& info) { return !info.Status.empty() && info.Status != "online"; }

// A state without a setting, such as "ALARM", leaves the string empty and counts as open. Whatever
// isn't "open" counts as closed: "closedAlarmOnly" does at HOME.
bool shutterClosed(const CameraInfo& info, std::string_view alarm) {
    std::string_view setting;
    if (alarm == "OFF") setting = info.Settings.ShutterOff;
    if (alarm == "HOME" || alarm == "HOME_COUNT") setting = info.Settings.ShutterHome;
    if (alarm == "AWAY" || alarm == "AWAY_COUNT") setting = info.Settings.ShutterAway;
    return info.Features.PrivacyShutter && !setting.empty() && setting != "open";
}

// Needs at least one unit, as the first is read unchecked; sendPicture() returns early on an empty
// frame.
bool beginsWithSPS(const std::vector<ByteView>& units) {
    return !units[0].empty() && rtp::h264::TypeOf(units[0][0]) == rtp::h264::SPS;
}

class flvView final : public hapcam::Stream {
public:
    flvView(Clock& clock, std::unique_ptr<tarnwel::Stream> body, hapcam::Sink sink, Logf logf)
        : body(std::move(body)),
          sink(std::move(sink)),
          logf(std::move(logf)),
          life(Context::Root(clock)),
          opus(life, soundOptions()) {}
    ~flvView() override { Close(); }

    bool start() {
        return reader.Start("simplisafe flv", [this] { read(); });
    }

    // The order matters. Cancelling first lets read() take the coming error for an orderly end,
    // closing the body lets a pending read return, and opus is closed once the joined reader can
    // no longer feed it. The sink must not call this from the reader thread, which would wait for
    // itself.
    void Close() override {
        life.Cancel(ErrClosed);
        body->Close();
        reader.Join();
        opus.Close();
    }
    Context Done() const override { return life; }
    void KeyFrame() override {}
    void Talk(const rtp::Packet&) override {}

private:
    transcode::LiveSoundOptions soundOptions() const;
    void read();
    void sendPicture(const flv::Frame& frame);
    void sendSound(const flv::Frame& frame);

    const std::unique_ptr<tarnwel::Stream> body;
    const hapcam::Sink sink;
    const Logf logf;
    Scope life;
    // Built with life and with soundOptions(), which reads sink, so both must stay declared above
    // it.
    transcode::LiveSound opus;

    // Only the reader thread uses these two.
    flv::Demuxer demuxer{[this](std::span<uint8_t> into) { return body->Read(life, into); }};
    rtp::Packetizer packetizer{rtp::Codec::H264, videoPayloadType,
                               static_cast<uint32_t>(crypto::SystemRandom().Number()),
                               static_cast<uint16_t>(crypto::SystemRandom().Number())};
    Threads reader;  // not a Thread, because several callers may join it at once
};

transcode::LiveSoundOptions flvView::soundOptions() const {
    return {
        .Out = sink.Audio,
        .FFmpegFailed =
            [this](const Error& why) {
                if (life.Ended()) return;
                logf("ffmpeg stopped making the live view's sound ({}); making it without ffmpeg",
                     why);
            },
        .Failed = [this](const Error& why) { logf("no sound in this live view ({})", why); },
    };
}

void flvView::read() {
    while (!life.Ended()) {
        const auto frame = demuxer.Next();
        if (!frame) {
            // Judged before the cancel below, after which Ended() would hold for any error and
            // nothing would be logged.
            const bool inOrder = life.Ended() || Is(frame.error(), ErrEnd);
            if (!inOrder) logf("live view ended: {}", frame.error());
            // Ends the loop and tells the viewer through Done(), at an orderly end too.
            life.Cancel(frame.error());
        } else if (frame->Video) {
            sendPicture(*frame);
        } else {
            sendSound(*frame);
        }
    }
}

void flvView::sendPicture(const flv::Frame& frame) {
    if (!sink.Video || frame.NALUs.empty()) return;

    // FLV sends the parameter sets once, but a viewer may start at any key frame.
    std::vector<ByteView> units;
    // A key frame that brings its own SPS is left as it is, so the sets aren't sent twice.
    if (frame.Key && !beginsWithSPS(frame.NALUs)) {
        units.insert(units.end(), demuxer.SPS.begin(), demuxer.SPS.end());
        units.insert(units.end(), demuxer.PPS.begin(), demuxer.PPS.end());
    }
    units.insert(units.end(), frame.NALUs.begin(), frame.NALUs.end());

    // A negative offset wraps in the cast, yet the sum is right: 1000 and -40 give 960. At 90
    // ticks per millisecond, 1000 ms shown 40 ms later becomes 93600; the product may wrap, as RTP
    // timestamps do.
    const uint32_t shownAt = frame.Time + static_cast<uint32_t>(frame.Composition);
    packetizer.Packetize(flv::AnnexB(units), shownAt * ticksPerMillisecond, sink.Video);
}

void flvView::sendSound(const flv::Frame& frame) {
    if (!sink.AAC && !sink.Audio) return;
    const auto adts = flv::ADTS(demuxer.ASC, frame.AAC);
    if (!adts) return;  // the view goes on without sound
    if (sink.AAC) sink.AAC(*adts, frame.Time * ticksPerMillisecond);
    if (sink.Audio) opus.Frame(*adts);
}

}  // namespace

Result<std::unique_ptr<hapcam::Stream>> PlayFLV(Clock& clock, std::unique_ptr<Stream> body,
                                                hapcam::Sink sink, Logf logf) {
    auto view = std::make_unique<flvView>(clock, std::move(body), std::move(sink), std::move(logf));
    // The reader may call the sink before this function returns. If it can't start, the view's
    // destructor closes the body.
    if (!view->start()) return Error("simplisafe: live view: couldn't start a thread");
    return view;
}

CameraSource::CameraSource(System& system, std::string uuid, Clock& clock, Logf logf)
    : UUID(std::move(uuid)),
      Name("simplisafe camera " + OneLine(UUID)),
      system(system),
      clock(clock),
      logf(std::move(logf)) {}

// ready() comes first, so an offline camera or closed shutter is reported even while a limit
// holds. A failed start is noted in this camera's own limit, which Snapshot() shares.
Result<View> CameraSource::Live(const Context& context, hapcam::Sink sink) {
    TRY(const auto chosen, ready());
    if (system.Limited() || limit.Holds()) return errLimited;
    auto view = chosen == road::LiveKit ? overLiveKit(context, std::move(sink))
                                        : overFLV(context, std::move(sink));
    if (!view) limit.Note(view.error());
    return view;
}

Result<Bytes> CameraSource::Snapshot(const Context& context) {
    TRY(const auto chosen, ready());
    if (chosen == road::LiveKit) {
        return Error("simplisafe: this camera's pictures come over LiveKit, not supported yet");
    }
    if (system.Limited() || limit.Holds()) return errLimited;
    auto picture = api::Picture(context, system.Cloud, UUID, usualWidth);
    if (!picture) limit.Note(picture.error());
    return picture;
}

void CameraSource::Polled(const CameraInfo& polled) {
    const MutexLock lock(mutex);
    info = polled;
}

void CameraSource::Moved() {
    const MutexLock lock(mutex);
    moved = clock.Now().Mono;
}

Result<CameraSource::road> CameraSource::ready() const {
    // Asked before the lock is taken: the system calls Polled() and Moved(), which need this
    // mutex, so asking it while holding the mutex could deadlock.
    const auto alarm = system.AlarmState();
    const MutexLock lock(mutex);
    if (isOffline(info)) return Error("simplisafe: camera offline");
    const bool justMoved = moved && clock.Now().Mono - *moved <= shutterOpenAfterMotion;
    if (shutterClosed(info, alarm) && !justMoved) {
        return Error("simplisafe: the privacy shutter is closed");
    }
    // Any other provider, or none, means FLV, also before the first poll.
    return info.Settings.Admin.Provider == "livekit" ? road::LiveKit : road::FLV;
}

Result<View> CameraSource::overFLV(const Context& context, hapcam::Sink sink) {
    if (const auto woken = api::WakeCameras(context, system.Cloud, system.Saved.SID); !woken) {
        // A failed wake-up ends the attempt if the cloud limits requests or the context has ended;
        // otherwise the stream is tried all the same.
        if (RateLimited(woken.error()) || context.Ended()) return woken.error();
        logf("{}: waking the cameras: {}", Name, woken.error());
    }
    const int width = sink.Width > 0 ? sink.Width : usualWidth;
    TRY(auto body, api::OpenFLV(context, system.Cloud, UUID, width));
    return PlayFLV(
        clock, std::move(body), std::move(sink),
        [logf = logf, name = Name](const std::string& line) { logf(name + ": " + line); });
}

Result<View> CameraSource::overLiveKit(const Context& context, hapcam::Sink sink) {
    // Ignored: if the cameras can't be woken, the next request fails too.
    (void)api::WakeCameras(context, system.Cloud, system.Saved.SID);
    TRY(const auto room, api::LiveRoom(context, system.Cloud, system.Saved.SID, UUID));
    TRY(const auto address, livekit::JoinURL(room.URL, room.Token));
    // The timeout bounds the dial alone; the view runs under the caller's context.
    TRY(auto socket, ws::Dial(Scope(context, dialTimeout), address, {{"User-Agent", UserAgent}}));
    return livekit::Watch(context, std::move(socket), std::move(sink));
}

CameraAccessory::CameraAccessory(System& system, const SavedCamera& saved, hap::IDSource& ids,
                                 Clock& clock, const Logf& logf)
    : source(system, saved.UUID, clock, logf),
      builder(ids, system.Saved.Key(saved), InfoOf(saved.Label(), saved.Product(), saved.UUID)),
      camera(hapcam::New(clock, source, saved.Label(), hapcam::PlaceWith(builder), logf)),
      motion(builder, saved.Label(), clock) {
    // Both flags must be set: a battery camera without SaveBattery keeps the 60 s life.
    camera->SetSnapshotLife(saved.Battery && saved.SaveBattery ? batterySnapshotLife
                                                               : snapshotLife);
    if (saved.IsDoorbell()) {
        bell = driver::AddDoorbell(builder, saved.Label(),
                                   {camera->Stream, camera->Mic, camera->Speaker});
    }
}

void CameraAccessory::Close() {
    motion.Close();
    camera->Close();
}

void CameraAccessory::Polled(const CameraInfo& info) {
    source.Polled(info);
    motion.SetFault(isOffline(info));
}

void CameraAccessory::Moved() {
    // The source goes first, so a picture requested because of the motion finds the shutter
    // counted as open.
    source.Moved();
    motion.Detect(motionHold);
}

// Does nothing for a camera that isn't a doorbell, as its bell stays null. The picture is
// requested before the press is sent, since viewers may ask for it as soon as they hear of the
// ring.
void CameraAccessory::Rang() {
    if (!bell) return;
    camera->FetchPicture();  // to show who rang
    hap::Press(*bell, hap::SinglePress);
}

}  // namespace tarnwel::simplisafe
