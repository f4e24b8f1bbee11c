// The cost of a WebRTC call, with both of its sides in this process, over loopback.

#include <malloc.h>
#include <netinet/in.h>
#include <unistd.h>

#include <cstdio>
#include <filesystem>

#include "base/text.h"
#include "base/thread.h"
#include "base/wait.h"
#include "bench/measure.h"
#include "media/webrtc/peer.h"
#include "platform/net/udp.h"
#include "platform/srtp/srtp.h"

namespace tarnwel::webrtc {
namespace {

using namespace std::chrono_literals;

constexpr int burst = 50;  // packets; about a frame
// 50 times 400 makes 20,000 packets, so the 16-bit sequence number doesn't wrap.
constexpr int bursts = 400;
constexpr uint16_t barePort = 5004;
const Bytes payload(1200, 7);

void must(const Result<void>& outcome) {
    if (outcome) return;
    std::fprintf(stderr, "%s\n", outcome.error().Text().c_str());
    std::abort();
}

// For /proc/self/fd the count includes the descriptor that reads the folder.
long entries(const char* folder) {
    return std::distance(std::filesystem::directory_iterator(folder), {});
}

size_t heapInUse() {
    const auto heap = mallinfo2();
    // Large blocks that malloc maps separately are missing from uordblks, so hblkhd is added.
    return heap.uordblks + heap.hblkhd;
}

void printHoldings(const char* when) {
    std::puts(Format("{}: {} threads, {} descriptors, {} kB, heap {} kB", when,
                     entries("/proc/self/task"), entries("/proc/self/fd"),
                     bench::OwnMemory() / 1000, heapInUse() / 1000)
                  .c_str());
}

// The heap memory that is freed with one side of a call. Its stack is not included.
size_t heapOf(std::unique_ptr<Peer> side) {
    const auto before = heapInUse();
    side.reset();
    return before - heapInUse();
}

// Counts packets on the thread that receives them, and measures that thread's processor time.
struct meter {
    void count() {
        // The clock is read once in 50 packets, so that reading it hardly adds to the cost.
        if (++packets % burst != 0) return;
        timespec used{};
        clock_gettime(CLOCK_THREAD_CPUTIME_ID, &used);
        latest = static_cast<double>(used.tv_sec) * 1e6 + static_cast<double>(used.tv_nsec) / 1e3;
        // The first burst only sets the starting point, which leaves the work of starting up out
        // of the result.
        if (packets == burst) first = latest;
        arrived.Set();
    }

    // Microseconds for one packet.
    double run(const Context& context, const std::function<void(const rtp::Packet&)>& send) {
        for (int i = 1; i <= burst * bursts; i++) {
            send({.Sequence = static_cast<uint16_t>(i), .SSRC = 1, .Payload = payload});
            // At most one burst is under way, so the socket's buffer needn't hold more. A lost
            // packet would leave the burst incomplete, and the wait would last until the context
            // ends and then abort.
            if (i % burst == 0) must(arrived.Wait(context));
        }
        // The first 50 packets lie before the starting point, so the time is divided by 19,950.
        return (latest - first) / (packets - burst);
    }

    int packets = 0;
    double first = 0;
    double latest = 0;
    Signal arrived;
};

struct call {
    explicit call(const Context& context) {
        camera = open(context, true);
        viewer = open(context, false);
        // Offer and answer are passed by hand, without signalling: the camera offers, the viewer
        // answers, and the camera accepts.
        must(camera->Accept(viewer->Answer(camera->Offer().value()).value()));
        // Each side reports Connected through the same queue, so two entries are awaited before
        // any packet is sent.
        for (int side = 0; side < 2; side++) connected.Pop(context).value();
    }

    std::unique_ptr<Peer> open(const Context& context, bool sends) {
        Config config{
            .Media = {{Kind::Video, sends, !sends, {{99, "H265", 90000, 0, "", {"nack"}}}}},
            .Addresses = {net::Address::Loopback4()}};
        // The handlers keep this pointer, so a call must stay where it was built.
        config.Handlers.OnState = [this](State now) {
            if (now == State::Connected) connected.Offer(true);
        };
        config.Handlers.OnPacket = [this](const Track&, const rtp::Packet&) { received.count(); };
        return Peer::Open(context.Time(), config).value();
    }

    // Declared before the peers, and so destroyed after them, because their handlers use both the
    // queue and the meter.
    Queue<bool> connected{2};
    meter received;
    std::unique_ptr<Peer> camera;
    std::unique_ptr<Peer> viewer;
};

// Uses only the system's recv and libsrtp2.
double bareCost(const Context& context) {
    const Bytes secret(16, 1);
    const srtp::Keys keys{srtp::Suite::Aes128Gcm, secret, ByteView(secret).first(12)};
    const int in = socket(AF_INET, SOCK_DGRAM, 0);
    const sockaddr_in at{AF_INET, htons(barePort), {htonl(INADDR_LOOPBACK)}};
    // Bound before anything is sent, so that no packet arrives without a socket.
    if (bind(in, reinterpret_cast<const sockaddr*>(&at), sizeof at) != 0) std::abort();
    meter received;
    const Thread reader("bare", [&] {
        auto receiver = srtp::Receiver::New(keys).value();
        // Counting is the loop's last step, so the clock is read after the packet has been
        // decrypted. The loop ends by itself at packet 20,000.
        for (Bytes buffer(2048); received.packets < burst * bursts; received.count()) {
            const auto size = static_cast<size_t>(recv(in, buffer.data(), buffer.size(), 0));
            receiver.Unprotect(std::span(buffer).first(size)).value();
        }
        close(in);
    });
    auto sender = srtp::Sender::New(keys).value();
    const auto out = net::UdpSocket::Open({.Bind = {net::Address::Loopback4(), 0}}).value();
    Bytes octets;
    return received.run(context, [&](const rtp::Packet& packet) {
        // The buffer is used again for each packet, and Protect encrypts it in place.
        rtp::Marshal(packet, octets);
        must(sender.Protect(octets));
        must(out->Send(octets, {net::Address::Loopback4(), barePort}));
    });
}

void measure(const Context& context) {
    const auto now = [&] { return context.Time().Now().Mono; };
    Duration slowestClose{};
    // Holdings after the first and the hundredth call are printed for comparison: what a call
    // leaves behind would show as growth.
    for (int number = 1; number <= 100; number++) {
        {
            call one(context);
            const auto start = now();
            // Only the camera's end is timed; the viewer goes when the block ends.
            one.camera.reset();
            slowestClose = std::max(slowestClose, now() - start);
        }
        if (number == 1 || number == 100) printHoldings(Format("after call {}", number).c_str());
    }
    std::puts(
        Format("slowest close: {:.1f} ms", static_cast<double>(slowestClose / 1.0ms)).c_str());

    call one(context);
    // The meter reads the clock of the viewer's receiving thread, so the camera's sending isn't
    // included.
    const double ours = one.received.run(
        context, [&](const rtp::Packet& packet) { must(one.camera->Send(Kind::Video, packet)); });
    printHoldings("both sides of a call with video");
    one.viewer->Close();  // so that neither works while the other is measured
    one.camera->Close();
    // The sender is freed while the receiver still exists, so each difference belongs to one side.
    const auto sender = heapOf(std::move(one.camera));
    const auto receiver = heapOf(std::move(one.viewer));
    std::puts(
        Format("heap of the sender: {} kB, of the receiver: {} kB", sender / 1000, receiver / 1000)
            .c_str());
    const double bare = bareCost(context);
    std::puts(Format("a received packet: {:.2f} µs, bare {:.2f} µs, ratio {:.2f}", ours, bare,
                     ours / bare)
                  .c_str());
}

}  // namespace
}  // namespace tarnwel::webrtc

int main() {
    using namespace tarnwel;
    SystemClock clock;
    // The limit of ten minutes covers all measurements, so a call that never connects can't hang
    // the program.
    webrtc::measure(Scope(Context::Root(clock), std::chrono::minutes(10)));
}
