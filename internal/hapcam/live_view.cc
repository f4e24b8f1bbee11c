/*
 * Runs one live view between the camera and Home. The camera's pictures and sound pass through the
 * relays to Home, while two loops read what Home sends: a worker on the audio channel, and `watch`
 * on the video channel. `watch` also sends the reports, asks for key frames and decides when the
 * view is over; `run` passes its reason to `stop` and closes the stream. `end` cancels the context
 * that both loops run under, closes the channels and logs the totals.
 */
#include "internal/hapcam/live_view.h"

#include <algorithm>
#include <limits>

#include "base/text.h"
#include "base/time_text.h"
#include "base/worker.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr Duration reportPeriod = 500ms;
constexpr Duration maxSilence = 5s;
constexpr Duration silenceAllowedFor = 15s;  // after the start
constexpr size_t shownOfID = 4;

// Limits instead of wrapping: 3000000000 becomes 2147483647, not a negative number.
int asInt(uint32_t number) {
    return static_cast<int>(std::min<uint32_t>(number, std::numeric_limits<int>::max()));
}

camera::SelectedVideo videoOf(const camera::Selected& selected) {
    return selected.Video.value_or(camera::SelectedVideo());
}

}  // namespace

liveView::liveView(cameraCore& core, const Context& viewer, channels opened,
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

void liveView::run(const Stop& stop) {
    std::unique_ptr<Stream> stream;  // outlives the listener, which uses it
    // Starts before the camera does, so Home's packets are read during a slow start. Until
    // `running` is set, talk is dropped.
    const Worker listener(life, "live view audio", [this](const Context& context) {
        while (readOne(context, *link.audio)) continue;
    });
    auto started = core.source.Live(life, sink());
    if (!started) {
        // A start that was cut short by the end of the view isn't logged as an error.
        if (!life.Ended()) core.logf("camera live view: {}", started.error());
        stop(reasonOr(ending::notStarted));
        return;
    }
    stream = *std::move(started);
    running = stream.get();
    stop(watch(*stream));
    stream->Close();
    core.refreshPicture();
}

void liveView::end(const std::string& reason) {
    const auto now = core.clock.Now().Mono;
    life.Cancel();
    // First, so that a relay in the middle of a large picture releases its lock.
    link.video->close();
    link.audio->close();

    const viewStats stats{video.stats(), audio.stats(), lostByHome};
    rtpFailures.logCount(core.logf);
    rtcpFailures.logCount(core.logf);
    // A camera without a name is shown by the first 4 octets of the id, as 8 hex digits.
    const auto name =
        core.name.empty() ? "stream " + Hex(ByteView(id()).first(shownOfID)) : core.name;
    core.logf("camera {}: live view ended after {} ({}); {}", name, wholeSeconds(now - began),
              reason, statsText(selected, stats, now));
}

Sink liveView::sink() {
    const auto asked = videoOf(selected);
    Sink sink{.Width = asInt(asked.Resolution.Width),
              .Height = asInt(asked.Resolution.Height),
              .Kbps = asInt(asked.RTP.MaxBitrate)};
    if (codec == rtp::Codec::H265) {
        sink.H265 = std::bind_front(&videoRelay::relayH265, &video);
    } else {
        sink.Video = std::bind_front(&videoRelay::relayH264, &video);
    }
    sink.Audio = [this](const rtp::Packet& packet) {
        // The switch is read for each packet, so it takes effect in the middle of a view.
        if (selected.Audio && !core.micOff) audio.relay(packet);
    };
    return sink;
}

std::string liveView::watch(Stream& stream) {
    // Ends with the view or with the camera's stream, whichever is first, and so ends the current
    // turn as well.
    Scope watching(life);
    const EndHook withStream(stream.Done(), [&] { watching.Cancel(); });
    auto tick = core.clock.Now().Mono;
    keyFrames last{.asked = tick};
    stream.KeyFrame();
    while (true) {
        // Ticks keep to whole periods from the start of the watch. If the turn due at 1000 ms ends
        // at 2700 ms, three whole periods are skipped below: `tick` becomes 2500 and the next turn
        // is due at 3000.
        tick += reportPeriod;
        const Scope turn(watching, tick - core.clock.Now().Mono);
        while (readOne(turn, *link.video)) continue;
        if (watching.Ended()) return reasonOr(ending::endedByCamera);
        // The reading stopped although neither the turn nor the watch is over, so receiving itself
        // has failed.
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
std::string liveView::reasonOr(const char* own) const {
    return life.Ended() ? life.Cause().Text() : own;
}

void liveView::report() {
    const auto now = core.clock.Now().Wall;
    rtcpFailures.note(video.report(now));
    rtcpFailures.note(audio.report(now));
    rtpFailures.logFirst(core.logf);
    rtcpFailures.logFirst(core.logf);
}

void liveView::askForKeyFrameIfDue(Stream& stream, keyFrames& last, MonoTime now) {
    const auto stats = video.stats();
    // Packets that arrived late were counted as missing first, and are taken off again.
    const auto lost = stats.missing - stats.late;
    const bool damaged = std::exchange(last.lost, lost) < lost;
    // A new loss shortens the wait from 10 s to 2 s. If the last request was 3 s ago, a rise from
    // 5 to 7 lost packets asks now, while an unchanged 7 waits.
    if (now - last.asked < (damaged ? minKeyFrameGap : keyFramePeriod)) return;
    last.asked = now;
    stream.KeyFrame();
}

bool liveView::homeIsSilent(MonoTime now) const {
    // `lastControl` begins as the start of the view, so a Home that never sends RTCP is given up
    // at the first tick after 15 s.
    return now - began > silenceAllowedFor && now - lastControl.load() > maxSilence;
}

// An error from `receive` ends the caller's loop. Packets that can't be used still count as
// success, so that the loop goes on.
Result<void> liveView::readOne(const Context& context, channel& from) {
    TRY(const auto arrived, from.receive(context));
    if (arrived.control) {
        takeControl(arrived.packet);
    } else if (&from == link.audio.get()) {
        talk(arrived.packet);
    }
    return {};
}

void liveView::takeControl(ByteView datagram) {
    // Set before parsing, so a control packet that can't be parsed also shows that Home is still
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
            if (Stream* stream = running) stream->KeyFrame();
        }
    }
}

void liveView::takeReports(const std::vector<rtp::ReceptionReport>& reports) {
    for (const auto& one : reports) {
        // The total is cumulative, so it replaces the old value. Reports about other streams, such
        // as the sound, are skipped.
        if (one.Media == link.video->ssrc) lostByHome = one.TotalLost;
    }
}

void liveView::talk(ByteView datagram) {
    Stream* stream = running;
    if (!selected.Audio || stream == nullptr || core.speakerOff) return;
    auto packet = rtp::Parse(datagram);
    if (!packet) return;
    // Opus's clock rate is a multiple of every rate, so the product wraps as timestamps do.
    packet->Timestamp *= opusClockRate / selected.Audio->SampleRate();
    // Chosen once, so that the camera's first timestamp is random and later ones keep their
    // distances. At 16 kHz, a 20 ms frame of 320 ticks has become 960 by the multiplication above.
    if (!talkOffset) talkOffset = randSSRC() - packet->Timestamp;
    packet->Timestamp += *talkOffset;
    stream->Talk(*packet);
}

}  // namespace tarnwel::hapcam
