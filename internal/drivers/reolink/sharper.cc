/*
 * Tries out the sharper picture without Home: opens a live view, collects its RTP packets for a
 * while and writes their H.264 to a file. The view calls capture::Add for each packet.
 * ProbeSharper closes the stream before it reads the summary, because capture has no lock.
 */
#include "internal/drivers/reolink/sharper.h"

#include <utility>

#include "base/text.h"
#include "base/wait.h"
#include "internal/drivers/reolink/source.h"
#include "media/fmp4/access_unit.h"
#include "platform/files/files.h"

namespace tarnwel::reolink {
namespace {

using namespace std::chrono_literals;

constexpr Duration startTimeout = 40s;
constexpr std::chrono::seconds watchTime = 10s;
// The length is given because the text starts with a zero, which would otherwise end it at once.
constexpr std::string_view startCode{"\0\0\0\1", 4};

// The stream's thread fills it. Read it only after that thread has ended.
class capture {
public:
    explicit capture(Logger::Sink write) : write(std::move(write)) {}

    void Add(const rtp::Packet& packet) {
        if (packets++ == 0) firstTime = packet.Timestamp;
        lastTime = packet.Timestamp;
        octets += packet.Payload.size();
        if (packet.Marker) pictures++;
        const auto picture = depacketizer.Push(packet);
        if (!picture) return;
        for (const auto& unit : picture->NALs) {
            // A start code before each unit (Annex B) lets a player find the units in the file.
            write(startCode);
            write(AsText(unit));
        }
    }

    std::string Summary() const {
        // 1,250,000 octets in 10s are 10,000,000 bits, so 1000 kbit/s. The difference of the
        // unsigned timestamps stays right if they wrap around once.
        return Format("{} pictures, {} packets, {} kbit/s, {:.1f}s of video in {}s", pictures,
                      packets, octets * 8 / static_cast<uint64_t>(watchTime.count()) / 1000,
                      static_cast<double>(lastTime - firstTime) / rtp::VideoClockRate,
                      watchTime.count());
    }

private:
    const Logger::Sink write;
    fmp4::Depacketizer depacketizer;
    uint64_t packets = 0, pictures = 0, octets = 0;
    uint32_t firstTime = 0, lastTime = 0;
};

}  // namespace

Result<void> ProbeSharper(const Context& context, const Dialer& dial, const std::string& file,
                          Console& console) {
    if (!transcode::Available()) return Error("-sharper needs ffmpeg");
    // Readable for all (minus the umask), so that a user who ran it with sudo can open the file.
    constexpr int forAll = 0666;
    TRY(const auto output, files::OpenLog(file, 0, forAll));
    capture captured(ToDescriptor(output.Number()));

    // ffmpeg's thread may log too, so the lines take turns.
    Mutex printing;
    const Logf logf = [&](const std::string& line) {
        const MutexLock lock(printing);
        console.Print(Format("reolink probe: {}\n", line));
    };
    Sessions sessions(context, dial);
    Battery battery(logf);
    Source source(context, {}, sessions, battery, logf);
    const hapcam::Sink sink{.Video = [&](const rtp::Packet& packet) { captured.Add(packet); },
                            .Width = 1920,
                            .Height = 1080,
                            .Kbps = 2000};
    // The 40s limit the start alone; the view itself lives as long as the `context` given to the
    // source.
    TRY(const auto stream, source.Live(Scope(context, startTimeout), sink));
    // Returns early if the view ends; the summary follows either way.
    std::ignore = Sleep(stream->Done(), watchTime);
    stream->Close();

    console.Print(Format("sharper: {}; written to {}\n", captured.Summary(), file));
    return {};
}

}  // namespace tarnwel::reolink
