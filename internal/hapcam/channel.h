#pragma once

#include <array>
#include <memory>
#include <optional>

#include "base/log.h"
#include "base/mutex.h"
#include "homekit/camera/stream.h"
#include "media/rtp/packet.h"
#include "platform/net/udp.h"
#include "platform/srtp/srtp.h"

namespace tarnwel::hapcam {

// The way of a live view's video or sound to the controller and back: one socket for RTP and RTCP,
// encrypted in both directions with the controller's key.
//
// One thread at a time may send, and another one receive. Any may close it.
class channel {
public:
    struct received {
        bool control;     // RTCP, not RTP
        ByteView packet;  // decrypted; until the next call
    };

    // Fails for a suite that is unknown, and for a key or a salt that doesn't fit it.
    static Result<std::unique_ptr<channel>> open(const net::Endpoint& peer,
                                                 const camera::SRTP& keys);

    net::Endpoint local() const { return socket->Local(); }

    // Both give the packet this channel's SSRC, and need no new memory.
    Result<void> send(rtp::Packet packet);
    Result<void> sendReport(WallTime now, uint32_t timestamp);

    // Passes over what doesn't decrypt.
    Result<received> receive(const Context& context);
    void close() { socket->Close(); }

    uint32_t ssrc = 0;  // may be replaced until the first packet is sent

private:
    static constexpr size_t maxDatagramSize = 1500;

    net::Endpoint peer;
    std::unique_ptr<net::UdpSocket> socket;

    std::optional<srtp::Sender> encryption;  // none in the suite without any
    Bytes outgoing;
    uint32_t packets = 0;
    uint32_t octets = 0;

    std::optional<srtp::Receiver> decryption;
    alignas(uint32_t) std::array<uint8_t, maxDatagramSize> incoming{};
};

// Keeps a route that is down from filling the log: the first failure to send is told, the others
// are counted. Any thread may call it.
class sendFailures {
public:
    explicit sendFailures(const char* prefix) : prefix(prefix) {}

    void note(const Result<void>& sent);  // logs nothing, so locks may be held
    void logFirst(const Logf& logf);
    void logCount(const Logf& logf);

private:
    const char* const prefix;

    Mutex mutex;
    std::optional<Error> untold GUARDED_BY(mutex);
    int64_t count GUARDED_BY(mutex) = 0;
};

}  // namespace tarnwel::hapcam
