#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "base/clock.h"
#include "platform/srtp/srtp.h"

// DTLS 1.2 between two peers that agree on keys for SRTP (RFC 5764), and may exchange data too.
namespace tarnwel::dtls {

inline constexpr ErrorKind ErrFingerprint{"dtls: the peer's certificate is not the announced one"};
inline constexpr ErrorKind ErrNoProfile{"dtls: no common SRTP profile"};

// Whether a datagram looks like DTLS, on a port that is shared with STUN and RTP (RFC 7983).
inline bool IsRecord(ByteView datagram) {
    return !datagram.empty() && datagram[0] >= 20 && datagram[0] < 64;
}

enum class Role : uint8_t { Client, Server };

struct Protection {
    srtp::Sender Sender;
    srtp::Receiver Receiver;
};

// One side of a handshake, with its own self-signed certificate. Each side checks the other's
// certificate by a fingerprint that came another way.
//
// It has no socket and no timer. Not thread-safe; unusable after a failure.
class Connection {
public:
    // `send` gets one datagram at a time, within the calls below, and `receive` the peer's data.
    Connection(WallTime now, std::function<void(ByteView)> send,
               std::function<void(ByteView)> receive = {});
    ~Connection();

    const std::string& Fingerprint() const;  // "sha-256 0A:FF:…"

    // The peer's certificate must have one of the fingerprints.
    Result<void> Start(Role role, std::vector<std::string> fingerprints);
    // After Start. Forgeries are dropped once the handshake is done.
    // ErrEnd when the peer has closed.
    Result<void> Receive(ByteView datagram);
    // Returns the protection once, when the handshake is done.
    std::optional<Protection> TakeProtection();
    void SendData(ByteView data);  // once the handshake is done; it may get lost, as any datagram

    // Time until Resend must be called. The library measures it with the system's clock.
    std::optional<Duration> ResendIn() const;
    Result<void> Resend();

    void Close();  // tells the peer, once

private:
    struct state;
    const std::unique_ptr<state> own;
};

}  // namespace tarnwel::dtls
