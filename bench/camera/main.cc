// The cost of a live view over loopback, and other figures of a camera.

#include <netinet/in.h>
#include <srtp2/srtp.h>
#include <unistd.h>

#include <cstdlib>

#include "base/text.h"
#include "base/worker.h"
#include "bench/camera/rig.h"
#include "bench/measure.h"
#include "internal/hapcam/live_views.h"

namespace {
// One count for each thread: allocationsOf sees what the feeding thread asks for, not what the
// view's other threads do.
thread_local long allocations = 0;  // only C++'s, not those of C libraries
}

// Replaces the operator for the whole program, and new[] comes through here too by default. Lack
// of memory ends the program instead of throwing.
void* operator new(size_t size) {
    allocations++;
    void* memory = std::malloc(size);
    if (memory == nullptr) std::abort();
    return memory;
}
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, size_t) noexcept { std::free(memory); }

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

constexpr int packetsInRound = 5000;
// With the 12 octets of the RTP header this makes 1200 before protection.
constexpr size_t payloadSize = 1188;

// The viewer sends no RTCP, so the view lasts 15 s.
struct view {
    // Brings a view up to the point where packets can be fed: the phone's socket is bound first,
    // since setUp needs its port, and start must come before the sink can be had. Video and sound
    // share that one port and the same keys.
    explicit view(const Context& context)
        : core{context.Time(), driver, "bench", [](const std::string&) {}, [] {}} {
        const camera::SRTP keys{{}, Bytes(16, 1), Bytes(14, 2)};
        const auto at = phone->Local();
        views.setUp({{}, at.Host, at.Port, at.Port, keys, keys}, {});
        views.start(
            {.Video = camera::SelectedVideo(), .Audio = camera::SelectedAudio{.PacketTime = 60}});
        // Waits until Live has handed over the sink, so feedVideo has somewhere to send.
        sink = driver.sinks.Pop(context).value();
    }

    void feedVideo() { sink.Video({.Sequence = sequence++, .SSRC = 1, .Payload = payload}); }

    // The order of the members matters: core refers to driver and views to core, so each is built
    // after what it uses and goes before it.
    const std::unique_ptr<net::UdpSocket> phone =
        net::UdpSocket::Open({.Bind = {net::Address::Loopback4(), 0}, .ReceiveBuffer = 1 << 22})
            .value();
    source driver;
    cameraCore core;
    liveViews views{core, rtp::Codec::H264, [](bool) {}};
    Sink sink;
    const Bytes payload = Bytes(payloadSize, 1);
    uint16_t sequence = 0;
};

// Microseconds for the library's encryption and the system's send alone.
double bareCost(uint16_t port) {
    std::array<uint8_t, SRTP_MAX_KEY_LEN> key{};
    srtp_policy_t policy{};
    srtp_crypto_policy_set_rtp_default(&policy.rtp);
    srtp_crypto_policy_set_rtp_default(&policy.rtcp);
    policy.ssrc.type = ssrc_any_outbound;
    policy.key = key.data();
    srtp_t session = nullptr;
    must(srtp_create(&session, &policy) == srtp_err_status_ok, "srtp_create");

    const int out = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in to{AF_INET, htons(port), {htonl(INADDR_LOOPBACK)}, {}};
    must(connect(out, reinterpret_cast<const sockaddr*>(&to), sizeof to) == 0, "connect");
    alignas(uint32_t) std::array<uint8_t, 1500> packet{0x80};
    const double cost = bench::CostOf(packetsInRound, [&] {
        // Octets 2 and 3 are the sequence number, high octet first: after 0x00ff the low one
        // becomes 0 and the carry makes it 0x0100. It must change for each packet, because libsrtp
        // refuses to protect a repeated number.
        if (++packet[3] == 0) packet[2]++;
        // srtp_protect adds its tag to the packet and to this length, so the length starts afresh
        // each time.
        int length = rtp::HeaderSize + payloadSize;
        must(srtp_protect(session, packet.data(), &length) == srtp_err_status_ok, "srtp_protect");
        must(send(out, packet.data(), static_cast<size_t>(length), 0) == length, "send");
    });
    close(out);
    srtp_dealloc(session);
    return cost;
}

long allocationsOf(const std::function<void()>& feed) {
    for (int i = 0; i < 10; i++) feed();  // until the buffers have their final size
    const long before = allocations;
    for (int i = 0; i < packetsInRound; i++) feed();
    return allocations - before;
}

void measureCost(const Context& context) {
    // Counted before the view exists, so that the difference is the view's own threads.
    const long idle = threadCount();
    view live(context);
    say(Format("threads of a live view: {}", threadCount() - idle));

    const Bytes opus(60, 0xf8);
    say(Format("allocations in {} packets: {} for video, {} for sound", packetsInRound,
               allocationsOf([&] { live.feedVideo(); }),
               allocationsOf([&] { live.sink.Audio({.Payload = opus}); })));

    const double ours = bench::CostOf(packetsInRound, [&] { live.feedVideo(); });
    // Packets fed to an ended view would cost next to nothing and make the figure look too good.
    must(live.views.any(), "the view ended before the measurement");
    const double bare = bareCost(live.phone->Local().Port);
    say(Format("a relayed packet: {:.2f} µs; protection and a bare send: {:.2f} µs; factor {:.2f}",
               ours, bare, ours / bare));
}

// Each second: a key frame of 500 kB in one burst, and another 500 kB in 24 pictures.
void measureLoss(const Context& context) {
    // 500,000 / 1188 gives 420 packets. Each of the other 24 pictures gets 420 / 24 + 1 = 18, so a
    // second has 420 + 24 * 18 = 852 packets, about 8.1 Mbit/s of payload.
    constexpr int keyFramePackets = 500'000 / payloadSize;
    constexpr int picturesInSecond = 25;
    // Needs the right to configure the network, and fails if lo already has a root qdisc.
    must(std::system("tc qdisc add dev lo root tbf rate 30mbit burst 10k limit 4m") == 0, "tc");
    view live(context);
    std::atomic<int> arrived = 0;
    // Declared after the view and the counter, which its thread uses, so it stops before they go.
    const Worker phone(context, "phone", [&](const Context& life) {
        std::array<uint8_t, 1500> buffer{};
        while (const auto datagram = live.phone->Receive(life, buffer)) {
            // Protected video is longer than its payload; shorter datagrams are not video and do
            // not count.
            if (datagram->Length > payloadSize) arrived++;
        }
    });
    // Eight seconds of pictures and one of waiting stay within the 15 s that the view lasts.
    for (int picture = 0; picture < 8 * picturesInSecond; picture++) {
        const bool key = picture % picturesInSecond == 0;
        const int packets = key ? keyFramePackets : keyFramePackets / (picturesInSecond - 1) + 1;
        for (int i = 0; i < packets; i++) live.feedVideo();
        (void)Sleep(context, 1000ms / picturesInSecond);
    }
    (void)Sleep(context, 1s);
    // The sequence began at 0 and reaches 8 * 852 = 6816, far from the wrap at 65,536, so it is
    // also the number of packets sent.
    say(Format("8 Mbit/s with key frames of 500 kB over 30 Mbit/s: {} of {} packets lost",
               live.sequence - arrived, live.sequence));
}

}  // namespace
}  // namespace tarnwel::hapcam

int main() {
    using namespace tarnwel;
    SystemClock clock;
    // A wait that hangs ends after ten minutes.
    const Scope context(Context::Root(clock), std::chrono::minutes(10));
    hapcam::measureCost(context);
    hapcam::measureSound();
    hapcam::measureRecording(context);
    hapcam::measureLoss(context);  // last, since it limits the loopback's rate
}
