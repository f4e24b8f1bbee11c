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

// The connection for a live view's video or sound: one socket for RTP and RTCP, encrypted in both
// directions with the controller's key.
//
// One thread at a time may send, and another one receive. Any thread may close it.
class channel {
public:
    struct received {
        bool control;     // RTCP, not RTP
        ByteView packet;  // decrypted; valid until the next call
    };

    // Fails if the suite is unknown, or if the key or the salt doesn't fit it.
    static Result<std::unique_ptr<channel>> open(const net::Endpoint& peer,
                                                 const camera::SRTP& keys);

    net::Endpoint local() const { return socket->Local(); }

    // Both set this channel's SSRC in the packet, and allocate no memory.
    Result<void> send(rtp::Packet packet);
    Result<void> sendReport(WallTime now, uint32_t timestamp);

    // Skips packets that can't be decrypted.
    Result<received> receive(const Context& context);
    void close() { socket->Close(); }

    uint32_t ssrc = 0;  // may be replaced until the first packet is sent

private:
    static constexpr size_t maxDatagramSize = 1500;

    net::Endpoint peer;
    std::unique_ptr<net::UdpSocket> socket;

    std::optional<srtp::Sender> encryption;  // none for the suite without encryption
    Bytes outgoing;
    uint32_t packets = 0;
    uint32_t octets = 0;

    std::optional<srtp::Receiver> decryption;
    alignas(uint32_t) std::array<uint8_t, maxDatagramSize> incoming{};
};

// Logs the first failure to send and counts the others, so that a broken route doesn't fill the
// log. Any thread may call it.
class sendFailures {
public:
    explicit sendFailures(const char* prefix) : prefix(prefix) {}

    void note(const Result<void>& sent);  // logs nothing, so locks may be held
    void logFirst(const Logf& logf);
    void logCount(const Logf& logf);

private:
    const char* const prefix;

    Mutex mutex;
    std::optional<Error> firstError GUARDED_BY(mutex);
    int64_t count GUARDED_BY(mutex) = 0;
};

}  // namespace tarnwel::hapcam
