/*
 * Plays an FLV stream into a sink from one reader thread. The thread pulls frames from the
 * demuxer, which reads the body; pictures leave as RTP packets, sound as AAC with ADTS headers, as
 * Opus, or as both, depending on which callbacks the sink has. The scope `life` is what Done
 * returns: a read error or Close ends it, and the loop stops with it.
 */
#include "internal/drivers/simplisafe/flv_view.h"

#include "base/text.h"
#include "base/threads.h"
#include "media/flv/demuxer.h"
#include "media/rtp/nal.h"
#include "media/rtp/packetizer.h"
#include "media/transcode/live_sound.h"
#include "platform/crypto/random.h"

namespace tarnwel::simplisafe {
namespace {

constexpr uint8_t videoPayloadType = 96;
// FLV counts in milliseconds and RTP video at 90 kHz, which makes 90 ticks.
constexpr uint32_t ticksPerMillisecond = rtp::VideoClockRate / 1000;

// Needs at least one unit; sendPicture returns before this if there is none.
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

    // The order matters: cancelling and closing the body end a read that is still waiting, so that
    // the join can return, and the encoder is closed only when the reader can't feed it any more.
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
    // Must stay below `sink` and `life`, because its initialiser uses both.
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
                // When the view is over, nobody needs to hear of the fallback.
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
            const bool inOrder = life.Ended() || Is(frame.error(), ErrEnd);
            if (!inOrder) logf("live view ended: {}", frame.error());
            // Ends the loop after an orderly end too, and makes the error the cause that Done
            // reports.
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
    // A key frame that brings its own SPS is passed on as it is; otherwise the stored sets go in
    // front, SPS before PPS.
    if (frame.Key && !beginsWithSPS(frame.NALUs)) {
        units.insert(units.end(), demuxer.SPS.begin(), demuxer.SPS.end());
        units.insert(units.end(), demuxer.PPS.begin(), demuxer.PPS.end());
    }
    units.insert(units.end(), frame.NALUs.begin(), frame.NALUs.end());

    // The offset can be negative, and the unsigned sum then wraps to the right result: 1000 ms
    // with an offset of -40 gives 960 ms, or 86,400 ticks.
    const uint32_t shownAt = frame.Time + static_cast<uint32_t>(frame.Composition);
    packetizer.Packetize(flv::AnnexB(units), shownAt * ticksPerMillisecond, sink.Video);
}

void flvView::sendSound(const flv::Frame& frame) {
    if (!sink.AAC && !sink.Audio) return;
    // FLV's AAC frames are bare; the header repeats the settings that the stream gave once.
    const auto adts = flv::ADTS(demuxer.ASC, frame.AAC);
    if (!adts) return;  // the view goes on without sound
    // Sound is stamped in the same 90 kHz ticks as the picture, not in its sample rate.
    if (sink.AAC) sink.AAC(*adts, frame.Time * ticksPerMillisecond);
    if (sink.Audio) opus.Frame(*adts);
}

}  // namespace

Result<std::unique_ptr<hapcam::Stream>> PlayFLV(Clock& clock, std::unique_ptr<Stream> body,
                                                hapcam::Sink sink, Logf logf) {
    auto view = std::make_unique<flvView>(clock, std::move(body), std::move(sink), std::move(logf));
    if (!view->start()) return Error("simplisafe: live view: couldn't start a thread");
    return view;
}

}  // namespace tarnwel::simplisafe
