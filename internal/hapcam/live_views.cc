/*
 * Runs at most one live view at a time and keeps the sessions that are set up but not started.
 * `setUp` opens the sockets and puts them in `waiting`; `start` moves them into a `liveView`,
 * makes it `running` and gives it a thread. The mutex guards both. Whoever takes the view out of
 * `running` ends it, which cancels its scope, and its own thread then leaves `play` and closes the
 * driver's stream.
 */
#include "internal/hapcam/live_views.h"

#include <algorithm>
#include <functional>
#include <limits>

#include "base/fair_share.h"
#include "base/text.h"
#include "base/time_text.h"
#include "base/worker.h"
#include "internal/hapcam/relay.h"
#include "media/rtp/rtcp.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr Duration startTimeout = 30s;
constexpr size_t maxWaiting = 16;  // each has two sockets

// Key frames and Home's silence are checked at this pace too, so a silence of more than 5s is
// noticed up to 500 ms later.
constexpr Duration reportPeriod = 500ms;
constexpr Duration maxSilence = 5s;
constexpr Duration silenceAllowedFor = 15s;  // after the start
constexpr size_t shownOfID = 4;

// A link-local address is useless without an interface, and the controller can't know ours. It must
// be the interface on which the controller reached us.
net::Address reachable(const net::Address& named, const hap::Session& writer) {
    // With `fe80::7` named and the peer at `[fe80::7%cam0]:51820`, the result is `fe80::7%cam0`.
    // If the peer doesn't parse or has no zone, the address stays as named.
    const auto from = net::Endpoint::Parse(writer.Peer);
    if (!named.IsLinkLocal() || !from || from->Host.Zone() == 0) return named;
    return named.WithZone(from->Host.Zone());
}

Result<channels> openChannels(const camera::Endpoints& request, const net::Address& host) {
    channels link;
    TRY(link.video, channel::open({host, request.VideoPort}, request.Video));
    // If this fails, `link` is destroyed on return and the video's socket with it.
    TRY(link.audio, channel::open({host, request.AudioPort}, request.Audio));
    return link;
}

Bytes acceptance(camera::Endpoints answer, const channels& link) {
    // A zone means something only on this machine, so the answer leaves it out.
    answer.Addr = link.video->local().Host.WithZone(0);
    answer.VideoPort = link.video->local().Port;
    answer.AudioPort = link.audio->local().Port;
    return answer.Response(camera::SetupStatus::Success, link.video->ssrc, link.audio->ssrc);
}

// Larger numbers stop at the maximum of int; 4294967295 becomes 2147483647 and not a negative
// size.
int asInt(uint32_t number) {
    return static_cast<int>(std::min<uint32_t>(number, std::numeric_limits<int>::max()));
}

camera::SelectedVideo videoOf(const camera::Selected& selected) {
    return selected.Video.value_or(camera::SelectedVideo());
}

}  // namespace

// A live view that Home has started. The driver's threads relay the media. The thread in `play`
// handles the timing and reads the RTCP for the video. A second thread reads the audio socket,
// which also receives talk-back.
class liveView {
public:
    // The selection must have video. `viewer` ends the view; the text of its cause is the reason.
    liveView(cameraCore& core, const Context& viewer, channels opened,
             const camera::Selected& selected, rtp::Codec codec)
        : core(core),
          link(std::move(opened)),
          selected(selected),
          codec(codec),
          began(core.clock.Now().Mono),
          life(viewer),
          video(core.clock, *link.video, videoOf(selected).RTP, rtpFailures),
          audio(*link.audio, selected.Audio.value_or(camera::SelectedAudio()), rtpFailures),
          lastControl(began) {}

    const camera::SessionID& id() const { return selected.Session; }

    // Returns the reason when the view is to end or has ended. Then call `end`, unless somebody
    // has, and `close`.
    std::string play() {
        // Starts before the driver does. Until `running` is set, talk-back is dropped, but RTCP
        // already counts.
        const Worker listener(life, "live view audio", [this](const Context& context) {
            while (readOne(context, *link.audio)) continue;
        });
        // Takes `life`, so `end` can interrupt a driver that is still starting. An error after
        // that only reflects the end and isn't logged.
        auto started = core.source.Live(life, sink());
        if (!started) {
            if (!life.Ended()) core.logf("camera live view: {}", started.error());
            return reasonOr(ending::notStarted);
        }
        // `close` frees the stream after `play` has returned and `listener` is gone, which is the
        // other user of the raw pointer in `running`.
        stream = *std::move(started);
        running = stream.get();
        return watch(*stream);
    }

    // Closes the driver's stream, on the thread of `play`.
    void close() {
        // Null if the driver never started the stream.
        if (!stream) return;
        stream.reset();
        core.pictureChanged();
    }

    // Call it once, from any thread. It logs the summary and doesn't wait for `play`.
    void end(const std::string& reason) {
        const auto now = core.clock.Now().Mono;
        life.Cancel();
        // First, so that a relay in the middle of a large picture releases its lock.
        link.video->close();
        link.audio->close();

        const auto summary = statsText(selected, video.stats(), audio.stats(), lostByHome, now);
        rtpFailures.logCount(core.logf);
        rtcpFailures.logCount(core.logf);
        // A camera without a name is logged by the first 4 octets of the session id, as 8 hex
        // digits.
        const auto name =
            core.name.empty() ? "stream " + Hex(ByteView(id()).first(shownOfID)) : core.name;
        core.logf("camera {}: live view ended after {} ({}); {}", name, wholeSeconds(now - began),
                  reason, summary);
    }

private:
    // State that `watch` keeps between two reports.
    struct keyFrames {
        // `asked` is the time of the last request made by `watch`, and `lost` is missing minus
        // late at the last report.
        MonoTime asked;
        int64_t lost = 0;
    };

    // The callbacks point into this view, so it must outlive the stream. The thread started by
    // `launch` sees to that: it holds the view until `close` is done.
    Sink sink() {
        const auto asked = videoOf(selected);
        Sink sink{.Width = asInt(asked.Resolution.Width),
                  .Height = asInt(asked.Resolution.Height),
                  .Kbps = asInt(asked.RTP.MaxBitrate)};
        if (codec == rtp::Codec::H265) {
            sink.H265 = std::bind_front(&videoRelay::relayH265, &video);
        } else {
            sink.Video = std::bind_front(&videoRelay::relayH264, &video);
            sink.VideoCame = std::bind_front(&videoRelay::came, &video);
        }
        sink.Audio = [this](const rtp::Packet& packet) {
            // Checked for each packet, so a change of the mute works at once in a running view.
            if (selected.Audio && !core.micOff) audio.relay(packet);
        };
        return sink;
    }

    // Returns the reason for the end.
    std::string watch(Stream& stream) {
        // Ends with `life` or with the driver's stream. `life` itself stays untouched in the
        // second case, and `reasonOr` tells the two apart by that.
        Scope watching(life);
        const EndHook withStream(stream.Done(), [&] { watching.Cancel(); });
        auto tick = core.clock.Now().Mono;
        keyFrames last{.asked = tick};
        stream.KeyFrame();
        while (true) {
            // Counts from the last deadline and not from now, so delays don't add up. If the
            // deadline was 10.0s and it is now 11.3s, the correction below moves `tick` to 11.0s,
            // and the next turn ends at 11.5s.
            tick += reportPeriod;
            const Scope turn(watching, tick - core.clock.Now().Mono);
            while (readOne(turn, *link.video)) continue;
            // Must come before the check of `turn`, which ends along with `watching`. If neither
            // has ended, the socket itself failed.
            if (watching.Ended()) return reasonOr(ending::endedByCamera);
            if (!turn.Ended()) return ending::helperFailed;

            // After a delay, one report replaces the missed ones.
            tick += (core.clock.Now().Mono - tick) / reportPeriod * reportPeriod;
            askForKeyFrameIfDue(stream, last, tick);
            report();
            if (homeIsSilent(tick)) {
                core.logf("camera: no RTCP from Home for {}; stopping", DurationText(maxSilence));
                return "Home stopped answering";
            }
        }
    }

    // After `end` the result doesn't matter, since the reason is logged.
    std::string reasonOr(const char* own) const { return life.Ended() ? life.Cause().Text() : own; }

    void report() {
        const auto now = core.clock.Now().Wall;
        rtcpFailures.note(video.report(now));
        rtcpFailures.note(audio.report(now));
        // The relays got `rtpFailures` when they were made; what they note is logged here, with
        // the next report.
        rtpFailures.logFirst(core.logf);
        rtcpFailures.logFirst(core.logf);
    }

    void askForKeyFrameIfDue(Stream& stream, keyFrames& last, MonoTime now) {
        const auto stats = video.stats();
        const auto lost = stats.missing - stats.late;
        // Stores the new loss even if the request is then held back, so a loss counts in one
        // report only. A packet that arrives late raises both `missing` and `late` and leaves the
        // difference as it was.
        const bool damaged = std::exchange(last.lost, lost) < lost;
        if (now - last.asked < (damaged ? minKeyFrameGap : keyFramePeriod)) return;
        last.asked = now;
        stream.KeyFrame();
    }

    bool homeIsSilent(MonoTime now) const {
        // `lastControl` begins at `began`, so a view that never gets RTCP ends at the first check
        // after 15s.
        return now - began > silenceAllowedFor && now - lastControl.load() > maxSilence;
    }

    // Both threads use this, each with its own channel. Media on the video socket is ignored. An
    // error, also from the end of `context`, stops the caller's loop.
    Result<void> readOne(const Context& context, channel& from) {
        TRY(const auto arrived, from.receive(context));
        if (arrived.control) {
            takeControl(arrived.packet);
        } else if (&from == link.audio.get()) {
            talk(arrived.packet);
        }
        return {};
    }

    void takeControl(ByteView datagram) {
        // Comes before the parsing, so a datagram that can't be parsed still shows that Home is
        // there.
        lastControl = core.clock.Now().Mono;
        const auto packets = rtp::ParseRTCP(datagram);
        if (!packets) return;
        for (const auto& packet : *packets) {
            if (const auto* ofSender = std::get_if<rtp::SenderReport>(&packet)) {
                takeReports(ofSender->Reports);
            } else if (const auto* ofReceiver = std::get_if<rtp::ReceiverReport>(&packet)) {
                takeReports(ofReceiver->Reports);
            } else if (std::holds_alternative<rtp::PictureLoss>(packet) ||
                       std::holds_alternative<rtp::FullIntraRequest>(packet)) {
                // The second thread can get here before the driver has started the stream.
                if (Stream* stream = running) stream->KeyFrame();
            }
        }
    }

    void takeReports(const std::vector<rtp::ReceptionReport>& reports) {
        for (const auto& one : reports) {
            // The count is cumulative, so the newest replaces the last. Entries for other sources
            // are skipped.
            if (one.Media == link.video->ssrc) lostByHome = one.TotalLost;
        }
    }

    void talk(ByteView datagram) {
        Stream* stream = running;
        if (!selected.Audio || stream == nullptr || core.speakerOff) return;
        auto packet = rtp::Parse(datagram);
        if (!packet) return;
        // Opus's clock rate is a multiple of every rate, so the product wraps as timestamps do.
        packet->Timestamp *= opusClockRate / selected.Audio->SampleRate();
        // The first packet gets a random time and the rest keep their distance from it. At 16 kHz,
        // 100 and 420 become 300 and 1260, so the second goes out 960 after the first.
        if (!talkOffset) talkOffset = randSSRC() - packet->Timestamp;
        packet->Timestamp += *talkOffset;
        stream->Talk(*packet);
    }

    cameraCore& core;
    const channels link;
    const camera::Selected selected;
    const rtp::Codec codec;
    const MonoTime began;
    Scope life;

    sendFailures rtpFailures{"camera rtp"};
    sendFailures rtcpFailures{"camera rtcp"};
    // The relays refer to `link` and `rtpFailures`, which therefore have to be declared before
    // them.
    videoRelay video;
    audioRelay audio;

    std::unique_ptr<Stream> stream;          // only for the thread of `play`
    std::atomic<Stream*> running = nullptr;  // the same, also for the second thread
    std::atomic<MonoTime> lastControl;       // when the last RTCP packet arrived
    std::atomic<int32_t> lostByHome = 0;
    std::optional<uint32_t> talkOffset;  // only the second thread uses it
};

liveViews::liveViews(cameraCore& core, rtp::Codec codec, std::function<void(bool)> inUse)
    : core(core), codec(codec), inUse(std::move(inUse)), expiry(core.clock, [this] {
          // `expire` expects the mutex to be held, and the timer calls in without it.
          const MutexLock lock(mutex);
          expire();
      }) {}

liveViews::~liveViews() { stopAll(ending::helperStopped); }

Bytes liveViews::setUp(const camera::Endpoints& request, const hap::Session& writer) {
    // Only a view of another session makes the camera busy. One with the same id is replaced
    // below.
    if (anotherRuns(request.Session)) return request.Response(camera::SetupStatus::Busy, 0, 0);
    auto link = openChannels(request, reachable(request.Addr, writer));
    if (!link) {
        core.logf("camera setup: {}", link.error());
        return request.Response(camera::SetupStatus::Error, 0, 0);
    }
    auto answer = acceptance(request, *link);
    // Comes after the sockets are open, so a setup that fails leaves the session's earlier view or
    // place alone.
    stop(request.Session, "Home started it again");

    const MutexLock lock(mutex);
    if (waiting.size() == maxWaiting) {
        // Makes room at the cost of the controller with the most places, so one with many sessions
        // can't push out another's only one.
        waiting.erase(FindLargestHolder(waiting, std::mem_fn(&prepared::controller)).Oldest);
    }
    // The timeout is the same for all and the time is read under the lock, so `waiting` stays
    // sorted by expiry, as `expire` needs.
    waiting.push_back({request.Session, *std::move(link), core.clock.Now().Mono + startTimeout,
                       writer.Controller, writer.Paired(core.clock)});
    expire();
    return answer;
}

liveViews::outcome liveViews::start(const camera::Selected& selected, ssrcs wanted) {
    MutexLock lock(mutex);
    // A repeated start succeeds without a second view.
    if (runs(selected.Session)) return outcome::started;
    const auto found = std::ranges::find(waiting, selected.Session, &prepared::id);
    if (found == waiting.end()) return outcome::unknown;
    // Taken out before the check for a running view, so a refused start also gives up its place
    // and its sockets.
    auto next = std::move(*found);
    waiting.erase(found);
    expire();
    if (running) return outcome::busy;

    if (next.viewer.Ended()) return outcome::unknown;
    // Zero means that Home named no SSRC, and the one from the setup's answer stays.
    if (wanted.video != 0) next.link.video->ssrc = wanted.video;
    if (wanted.audio != 0) next.link.audio->ssrc = wanted.audio;
    const auto view =
        std::make_shared<liveView>(core, next.viewer, std::move(next.link), selected, codec);
    running = view;
    // Called under the lock, as in `stopIf`, so that the two changes can't be announced in the
    // wrong order.
    inUse(true);
    // `launch` may call `stopView`, which takes the mutex itself.
    lock.Unlock();
    launch(view);
    return outcome::started;
}

void liveViews::launch(const std::shared_ptr<liveView>& view) {
    const auto run = [this, view] {
        // Stays the reason if `play` throws.
        std::string reason = ending::helperFailed;
        RunCaught(core.logf, "camera live view", [&] { reason = view->play(); });
        // Does nothing if somebody else has ended the view already. `close` is due in either case.
        stopView(*view, reason);
        view->close();
    };
    if (!threads.Start("live view", run)) stopView(*view, ending::helperFailed);
}

// Compares views and not ids, since a new view may have the same id by then.
void liveViews::stopView(const liveView& view, const std::string& reason) {
    stopIf([&](const liveView& one) { return &one == &view; }, reason);
}

// Drops the place as well as the running view, and returns whether there was either.
bool liveViews::stop(const camera::SessionID& id, const std::string& reason) {
    MutexLock lock(mutex);
    const bool waited =
        std::erase_if(waiting, [&](const prepared& one) { return one.id == id; }) > 0;
    expire();
    lock.Unlock();
    return stopIf([&](const liveView& one) { return one.id() == id; }, reason) || waited;
}

void liveViews::stopAll(const std::string& reason) {
    MutexLock lock(mutex);
    waiting.clear();
    expire();
    lock.Unlock();
    stopRunning(reason);
}

void liveViews::stopRunning(const std::string& reason) {
    stopIf([](const liveView&) { return true; }, reason);
}

bool liveViews::stopIf(const std::function<bool(const liveView&)>& is, const std::string& reason) {
    MutexLock lock(mutex);
    if (!running || !is(*running)) return false;
    // The exchange under the lock lets only one caller have the view, which is why `end` runs
    // once. It runs after the unlocking because it closes sockets and may wait for a relay.
    const auto view = std::exchange(running, nullptr);
    inUse(false);
    lock.Unlock();
    view->end(reason);
    return true;
}

bool liveViews::has(const camera::SessionID& id) const {
    const MutexLock lock(mutex);
    return runs(id) || std::ranges::count(waiting, id, &prepared::id) > 0;
}

bool liveViews::any() const {
    const MutexLock lock(mutex);
    return running || !waiting.empty();
}

// The caller must hold the mutex; `anotherRuns` takes it itself.
bool liveViews::runs(const camera::SessionID& id) const { return running && running->id() == id; }

bool liveViews::anotherRuns(const camera::SessionID& id) const {
    const MutexLock lock(mutex);
    return running && !runs(id);
}

// Call it with the mutex held, after each change to `waiting`, since it also sets the timer for
// the oldest place.
void liveViews::expire() {
    const auto now = core.clock.Now().Mono;
    // A place is gone at the very moment it expires. If it were kept, the timer would be set to a
    // time already reached.
    std::erase_if(waiting, [&](const prepared& one) { return one.expires <= now; });
    if (waiting.empty()) {
        expiry.Stop();
    } else {
        expiry.SetAt(waiting.front().expires);
    }
}

}  // namespace tarnwel::hapcam
