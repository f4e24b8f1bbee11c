/*
 * Sends and receives packets of a live view over UDP, encrypted unless Home chose no suite, and
 * limits what failures to send add to the log. open sets up the socket and the SRTP state that the
 * other methods need. send and sendReport share one buffer and the counters, so they must not
 * overlap, while receive has a buffer of its own.
 */
#include "internal/hapcam/channel.h"

#include "base/text.h"
#include "internal/hapcam/core.h"
#include "media/rtp/rtcp.h"

namespace tarnwel::hapcam {
namespace {

using namespace std::chrono_literals;

// A key frame is sent in one burst, faster than any network takes it. The system rarely grants a
// buffer for a large one, so the rest waits until the first part is sent.
constexpr int sendBuffer = 1 << 20;
constexpr Duration sendTimeout = 200ms;

// open doesn't call this for None. An unknown suite makes open fail, rather than leave the stream
// unencrypted.
Result<srtp::Suite> suiteOf(camera::CryptoSuite suite) {
    if (suite == camera::CryptoSuite::Aes128CmSha1Tag80) return srtp::Suite::Aes128Sha1_80;
    if (suite == camera::CryptoSuite::Aes256CmSha1Tag80) return srtp::Suite::Aes256Sha1_80;
    return Errorf("hapcam: unknown SRTP suite {}", static_cast<int>(suite));
}

}  // namespace

Result<std::unique_ptr<channel>> channel::open(const net::Endpoint& peer,
                                               const camera::SRTP& keys) {
    if (peer.Port == 0) return Error("hapcam: Home gave no port");
    auto made = std::make_unique<channel>();
    made->peer = peer;
    made->ssrc = randSSRC();
    if (keys.Suite != camera::CryptoSuite::None) {
        TRY(const auto suite, suiteOf(keys.Suite));
        TRY(made->encryption, srtp::Sender::New({suite, keys.Key, keys.Salt}));
        TRY(made->decryption, srtp::Receiver::New({suite, keys.Key, keys.Salt}));
    }
    // The wildcard address must be of the peer's family; port 0 lets the system choose one, which
    // local() reports.
    const auto any = peer.Host.Is4() ? net::Address::Any4() : net::Address::Any6();
    TRY(made->socket, net::UdpSocket::Open({.Bind = {any, 0},
                                            .SendBuffer = sendBuffer,
                                            .SendTimeout = sendTimeout,
                                            .Peer = peer}));
    return made;
}

Result<void> channel::send(rtp::Packet packet) {
    packet.SSRC = ssrc;
    // Counted before sending, so a packet that fails counts too. Octets are payload only, as
    // sender reports want them, and both counters wrap at 2^32.
    packets++;
    octets += static_cast<uint32_t>(packet.Payload.size());
    rtp::Marshal(packet, outgoing);
    if (encryption) TRY(encryption->Protect(outgoing));
    return socket->Send(outgoing, peer);
}

Result<void> channel::sendReport(WallTime now, uint32_t timestamp) {
    outgoing.clear();
    rtp::AppendRTCP(outgoing,
                    rtp::SenderReport{ssrc, rtp::NTPTime(now), timestamp, packets, octets, {}});
    if (encryption) TRY(encryption->ProtectRTCP(outgoing));
    return socket->Send(outgoing, peer);
}

Result<channel::received> channel::receive(const Context& context) {
    while (!context.Ended()) {
        TRY(const auto arrived, socket->Receive(context, incoming));
        const auto datagram = std::span(incoming).first(arrived.Length);
        // The kind is read before decryption, since RTP and RTCP are decrypted by different calls.
        const bool control = rtp::IsRTCP(datagram);
        if (!decryption) return received{control, datagram};
        const auto packet =
            control ? decryption->UnprotectRTCP(datagram) : decryption->Unprotect(datagram);
        if (packet) return received{control, *packet};
    }
    return context.Cause();
}

void sendFailures::note(const Result<void>& sent) {
    if (sent || Is(sent.error(), ErrClosed)) return;
    const MutexLock lock(mutex);
    // The count is never reset, so only the first failure is kept, even after logFirst has taken
    // it.
    if (count++ == 0) firstError = sent.error();
}

void sendFailures::logFirst(const Logf& logf) {
    MutexLock lock(mutex);
    const auto error = std::exchange(firstError, {});
    lock.Unlock();
    if (error) logf("{}: {}", prefix, *error);
}

void sendFailures::logCount(const Logf& logf) {
    logFirst(logf);
    MutexLock lock(mutex);
    const auto failed = count;
    lock.Unlock();
    // After five failures this adds a total of 5 to the first error; after one, that error alone
    // is enough.
    if (failed > 1) logf("{}: {} packets in all could not be sent", prefix, failed);
}

}  // namespace tarnwel::hapcam
