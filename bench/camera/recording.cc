// The memory used by a long recording, and the activity of an idle camera.

#include <unistd.h>

#include <fstream>
#include <thread>

#include "base/base64.h"
#include "bench/camera/rig.h"
#include "bench/measure.h"
#include "homekit/tlv8/tlv8.h"
#include "internal/hapcam/recorder.h"
#include "media/rtp/nal.h"
#include "tests/kit/octets.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr int fragmentSeconds = 4;
constexpr int clipSeconds = 300;

// Fragments of 4 s, H.264 in 1920×1080, AAC at 16 kHz.
constexpr char configuration[] =
    "0116 0104a00f0000 020101 030b 010100 0206 0104a00f0000"
    "0220 010100 020e 010101 020102 0302d007 0402a00f 030b 01028007 02023804 03011e"
    "0311 010100 020c 010101 020100 030101 040120";

// A hub that records over loopback.
class hub {
public:
    // Plays the hub's side of the setup: writes a request with its salt, reads port and salt from
    // the answer, derives the keys and connects. The secret given to OnWrite must be the one given
    // to Keys, or neither side could open the other's frames.
    hub(const Context& context, const Recorder& recorder) : context(context) {
        const Bytes secret(32, 1), salt(32, 2);
        const Bytes request = tlv8::Encode({tlv8::Byte(1, 0), tlv8::Byte(2, 0), {3, salt}});
        const auto written =
            recorder.DataStream->Char("131")->OnWrite(EncodeBase64(request), {"hub", secret});
        const auto answer = tlv8::Decode(*written.value().Octets()).value();
        const auto port = tlv8::Decode(answer.GetOrEmpty(2)).value().Uint(1).value();
        keys = hds::Keys(secret, salt, answer.GetOrEmpty(3));
        link = net::ConnectTcp(context, {net::Address::Loopback4(), static_cast<uint16_t>(port)})
                   .value();
        // The answer to hello must be taken here, or open would read it as its own.
        send({{"protocol", "control"}, {"request", "hello"}}, {});
        receive();
    }

    void open() {
        send({{"protocol", "dataSend"}, {"request", "open"}},
             {{"target", "controller"}, {"type", "ipcamera.recording"}});
        must(receive().Status == 0, "the recording was refused");
    }
    void close() { send({{"protocol", "dataSend"}, {"event", "close"}}, {}); }

    // A piece comes in chunks, one to a message. Their sizes are added up until one is marked as
    // the last.
    size_t takePiece() {  // returns its size
        for (size_t size = 0;;) {
            const auto packet = receive().Body["packets"].As<hds::Array>()->front();
            size += packet["data"].As<Bytes>()->size();
            if (*packet["metadata"]["isLastDataChunk"].As<bool>()) return size;
        }
    }

private:
    // Each direction numbers its frames from 0. The number goes into the sealing, so a frame
    // skipped or counted twice would keep the next from opening.
    void send(hds::Dictionary header, hds::Dictionary body) {
        const Bytes payload = hds::encode(std::move(header), std::move(body)).value();
        must(link->Write(context, hds::Seal(keys.Write, sent++, payload).value()).has_value(),
             "the hub's write");
    }
    hds::Message receive() {
        const auto frame = hds::readFrame(context, *link).value();
        return hds::decode(frame.open(keys.Read, received++).value()).value();
    }

    const Context context;
    hds::StreamKeys keys;
    std::unique_ptr<tarnwel::Stream> link;
    uint64_t sent = 0, received = 0;
};

// 30 pictures a second at 2 Mbit/s, and sound, as fast as the program takes them.
class footage {
public:
    explicit footage(Sink sink) : sink(std::move(sink)) {
        // A fragment has one key picture and 119 others: 100,000 + 119 * 7,500 = 992,500 octets in
        // 4 s, close to 2 Mbit/s.
        key.resize(100'000, 7);
        other.resize(7'500, 7);
        // ADTS states the length of a frame in its header, so another size needs another header.
        sound.resize(263, 7);
    }

    void playFragment() {
        // Both count at 90 kHz: a picture lasts 90,000 / 30 = 3000 ticks, and 1024 samples of
        // sound at 16 kHz last 64 ms, or 5760 ticks.
        constexpr uint32_t pictureTicks = 3000, soundTicks = 5760;
        for (int n = 0; n < 30 * fragmentSeconds; n++, time += pictureTicks) {
            packetizer.Packetize(n == 0 ? key : other, time, sink.Video);
            // Sound follows once the pictures have reached its time: the frame for 5760 goes out
            // after the picture at 6000. Both times run on from one fragment to the next.
            for (; soundTime <= time; soundTime += soundTicks) sink.AAC(sound, soundTime);
        }
    }

private:
    const Sink sink;
    Bytes key = kit::FromHex("00000001 6742c00ada109b0110 00000001 68ce0fc8 00000001 6588");
    Bytes other = kit::FromHex("00000001 419a");
    Bytes sound = kit::FromHex("fff1604020fffc");
    rtp::Packetizer packetizer{rtp::Codec::H264, 96, 1, 0};
    uint32_t time = 0, soundTime = 0;
};

void record(const Context& context, source& driver, hub& home) {
    home.open();
    // Waits for the sink that Live puts into the queue when the camera asks for its feed.
    footage film(driver.sinks.Pop(context).value());
    film.playFragment();
    // No fragment is complete yet, so this is the piece that comes ahead of them. From here on the
    // loop takes the fragment before the one just played: 300 / 4 = 75 in all.
    size_t octets = home.takePiece();
    std::string memory;
    for (int at = fragmentSeconds; at <= clipSeconds; at += fragmentSeconds) {
        film.playFragment();  // its key frame ends the fragment before it
        octets += home.takePiece();
        // Gives six figures, at 20 s and at each full minute. Both need a fragment length that
        // divides them.
        if (at % 60 == 0 || at == 20)
            memory += Format(", {} kB at {} s", bench::OwnMemory() / 1000, at);
    }
    home.close();
    say(Format("a recording of {} MB, with the hub's memory{}", octets / 1'000'000, memory));
}

// A thread gives up the processor of its own accord when it goes to sleep, so the growth of this
// count between two calls tells how often the threads woke up.
long wakeUpsOfOtherThreads() {
    long count = 0;
    for (const auto& task : std::filesystem::directory_iterator("/proc/self/task")) {
        // The measuring thread is left out, since its own sleeps would count.
        if (task.path().filename() == std::to_string(gettid())) continue;
        std::ifstream status(task.path() / "status");
        for (std::string line; std::getline(status, line);) {
            // The name with its colon has 24 characters, and stol skips the blank after it. The
            // line for nonvoluntary switches does not start this way.
            if (line.starts_with("voluntary_ctxt_switches:")) count += std::stol(line.substr(24));
        }
    }
    return count;
}

void watchIdle(const char* state, long otherThreads) {
    // Gives the work that came before a second to settle, so that it stays out of the count.
    std::this_thread::sleep_for(1s);  // not with the clock, whose thread would wake up for it
    const long before = wakeUpsOfOtherThreads();
    std::this_thread::sleep_for(5s);
    say(Format("an idle camera, {}: {} threads, {} wake-ups in 5 s", state,
               threadCount() - otherThreads, wakeUpsOfOtherThreads() - before));
}

}  // namespace

// Watches one camera in three idle states: new, after a recording with the hub still connected,
// and without the hub.
void measureRecording(const Context& context) {
    // Taken before the camera exists, so that threads of the program itself are not put down to
    // it.
    const long otherThreads = threadCount();
    source driver;
    const Place place = [](const auto&, const auto&) {};
    const auto camera = New(context.Time(), driver, "bench", place, {});
    const auto recorder = camera->EnableRecording(place, nullptr);
    const auto& management = *recorder->Management;
    must(management.Char("209")->OnWrite(kit::FromHex(configuration)).has_value(), "the selection");
    management.Char("226")->SetValue(1);
    watchIdle("new", otherThreads);

    // Optional, so that the hub can be made to leave below while the camera lives on.
    std::optional<hub> home(std::in_place, context, *recorder);
    // Taken ahead of the first memory figure, so what a picture leaves behind is not put down to
    // the recording.
    must(camera->Snapshot(context).has_value(), "a picture");
    say(Format("before a recording: {} kB", bench::OwnMemory() / 1000));
    record(context, driver, *home);
    std::this_thread::sleep_for(20s);  // the feed stays open for a while
    watchIdle("after that, with its hub connected", otherThreads);
    home.reset();
    watchIdle("when the hub has left", otherThreads);
}

}  // namespace tarnwel::hapcam
