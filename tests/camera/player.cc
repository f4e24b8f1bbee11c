/*
 * Plays recorded footage as a live camera source. Load cuts the files into pictures and sound
 * frames, and Live gives each caller a stream with its own thread, which sends both to the sink on
 * a fixed schedule. Set changes counters that all streams of the player share and read as they go,
 * which lets a trial pause, stop, delay or disturb them. Requests and events are printed as lines
 * of JSON.
 */
#include "tests/camera/player.h"

#include <cstdio>
#include <map>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "media/fmp4/formats.h"
#include "media/rtp/nal.h"
#include "media/transcode/live_sound.h"
#include "platform/files/files.h"

namespace tarnwel::player {
namespace {

using namespace std::chrono_literals;

constexpr Duration pictureTime = 100ms;
// Both count in 90 kHz ticks: 100 ms is 9000, and an AAC frame of 1024 samples at 16 kHz lasts 64
// ms, which is 5760.
constexpr uint32_t pictureTicks = 9000, soundTicks = 5760;
constexpr uint32_t origin = 0U - 3 * rtp::VideoClockRate;  // the time wraps round after 3 s
constexpr uint8_t startCode[] = {0, 0, 0, 1};

// Takes one of a count, if any is left.
bool take(std::atomic<int64_t>& count) { return count > 0 && count-- > 0; }

}  // namespace

void Print(std::vector<json::Member> members) {
    std::puts(json::Encode(json::Value::Object(std::move(members))).c_str());
    // Output to a pipe is buffered in blocks, so without this a waiting reader would see the line
    // late.
    std::fflush(stdout);
}

Result<Footage> Footage::Load(const std::string& folder, bool hevc) {
    Footage footage;
    footage.HEVC = hevc;
    TRY(footage.JPEG, files::Read(folder + "/picture"));
    TRY(const Bytes video, files::Read(folder + "/video"));
    for (const ByteView nal : rtp::SplitAnnexB(video)) {
        const bool delimiter = hevc ? rtp::h265::TypeOf(nal[0]) == rtp::h265::Delimiter
                                    : rtp::h264::TypeOf(nal[0]) == rtp::h264::Delimiter;
        // A delimiter opens a new picture. The second condition gives units before the first
        // delimiter a picture to go into.
        if (delimiter || footage.Pictures.empty()) footage.Pictures.emplace_back();
        Append(footage.Pictures.back(), startCode);
        Append(footage.Pictures.back(), nal);
    }
    TRY(const Bytes sound, files::Read(folder + "/sound"));
    for (ByteView rest = sound; !rest.empty(); rest = rest.subspan(footage.Sound.back().size())) {
        TRY(const auto frame, fmp4::ParseADTS(rest));
        // Keeps the ADTS header: the copy runs from the start of the header to the end of the
        // payload. The loop then advances by the size of this copy.
        footage.Sound.emplace_back(rest.data(), frame.Payload.data() + frame.Payload.size());
    }
    return footage;
}

class Player::stream : public hapcam::Stream {
public:
    // The sound encoder must take its output from this->sink, since the parameter has been moved
    // from by then. The thread is the last member, so all the others exist when play starts.
    stream(Player& player, const Context& context, hapcam::Sink sink)
        : player(player),
          sink(std::move(sink)),
          life(context),
          opus(life, {.Out = this->sink.Audio, .UseFFmpeg = false}),
          thread("player", [this] { play(); }) {}
    ~stream() override { Close(); }

    void Close() override {
        life.Cancel();
        // Close may be called from several threads, and the destructor calls it again; the lock
        // lets one at a time join.
        const MutexLock lock(joining);
        thread.Join();
    }
    Context Done() const override { return life; }
    void KeyFrame() override { Print({{"keyFrame", true}}); }
    void Talk(const rtp::Packet& packet) override {
        Print({{"talk", Hex(packet.Payload)}, {"time", int64_t{packet.Timestamp}}});
    }

private:
    void play() {
        const MonoTime start = life.Time().Now().Mono;
        // Each due time counts from the start, not from the previous picture, so small delays
        // don't add up.
        for (uint32_t n = 0, frame = 0; waitFor(n, start + n * pictureTime); n++) {
            sendPicture(n);
            // Sends the sound that begins before the next picture: frames 0 and 1 with picture 0,
            // 2 and 3 with picture 1, only 4 with picture 2.
            for (; frame * soundTicks < (n + 1) * pictureTicks; frame++) sendSound(frame);
        }
        // Also needed when "stop" ended the loop, so that Done shows the end.
        life.Cancel();
        Print({{"ended", true}});
    }

    // Returns false when the stream is to end. A pause holds every stream that reaches this
    // picture until Set changes the number; the initial -1 matches none.
    bool waitFor(uint32_t picture, MonoTime due) {
        if (!Sleep(life, due - life.Time().Now().Mono)) return false;
        if (player.pause == picture) Print({{"paused", int64_t{picture}}});
        const MutexLock lock(player.mutex);
        player.changed.Wait(life, player.mutex, [&] { return player.pause != picture; });
        // Each count of "stop" ends one stream.
        return !life.Ended() && !take(player.stop);
    }

    void sendPicture(uint32_t n) {
        const auto& footage = player.footage;
        // A copy, because the padding must not grow the shared footage.
        Bytes picture = footage.Pictures[n % footage.Pictures.size()];
        picture.resize(picture.size() + static_cast<size_t>(player.pad), 0x55);
        if (footage.HEVC) return sink.H265(picture, origin + n * pictureTicks);

        // Each source has its own sequence numbers and timestamps.
        if (const auto wanted = static_cast<uint32_t>(player.source); wanted != ssrc) {
            ssrc = wanted;
            // Source 1 starts at 65516, so its sequence numbers wrap round after 20 packets;
            // source 2 starts 20 lower.
            packetizer.emplace(rtp::Codec::H264, 96, ssrc, static_cast<uint16_t>(0 - 20 * ssrc));
        }
        const uint32_t time = origin + n * pictureTicks + (ssrc - 1) * 1'000'000'000;
        packetizer->Packetize(picture, time, [&](const rtp::Packet& packet) {
            // Dropped after it got its number, so the receiver sees a gap.
            if (!take(player.lose)) sink.Video(packet);
        });
    }

    void sendSound(uint32_t n) {
        const Bytes& frame = player.footage.Sound[n % player.footage.Sound.size()];
        // Prefers AAC as recorded; otherwise the frame is converted to Opus, and without either
        // output the sound is skipped.
        if (sink.AAC) {
            sink.AAC(frame, origin + n * soundTicks);
        } else if (sink.Audio) {
            opus.Frame(frame);
        }
    }

    Player& player;
    const hapcam::Sink sink;
    Scope life;
    transcode::LiveSound opus;
    uint32_t ssrc = 0;
    std::optional<rtp::Packetizer> packetizer;
    Mutex joining;
    Thread thread;
};

Result<std::unique_ptr<hapcam::Stream>> Player::Live(const Context& context, hapcam::Sink sink) {
    Print({{"live", Format("{}x{} at {} kbit/s", sink.Width, sink.Height, sink.Kbps)}});
    // Waits in the caller's thread; if the context ends meanwhile, no stream is made.
    if (const auto slept = Sleep(context, std::chrono::milliseconds(delay)); !slept) {
        Print({{"ended", true}});
        return slept.error();
    }
    if (take(fail)) return Error("player: out of order");
    return std::make_unique<stream>(*this, context, std::move(sink));
}

Result<void> Player::Set(const std::string& name, int64_t value) {
    const std::map<std::string, std::atomic<int64_t>*> settings = {
        {"pause", &pause}, {"delay", &delay}, {"fail", &fail}, {"source", &source},
        {"lose", &lose},   {"pad", &pad},     {"stop", &stop}};
    if (!settings.contains(name)) return Error("no command " + name);
    // The value changes under the mutex that waitFor holds while it checks, so a paused stream
    // can't miss the wake-up.
    const MutexLock lock(mutex);
    *settings.at(name) = value;
    changed.NotifyAll();
    return {};
}

}  // namespace tarnwel::player
