#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

struct srtp_ctx_t_;

// Encrypted and authenticated RTP and RTCP (RFC 3711) with libsrtp2, which starts when first used.
// A Sender or Receiver serves any number of streams with one key. Not thread-safe.
namespace tarnwel::srtp {

enum class Suite : uint8_t { Aes128Sha1_80, Aes256Sha1_80, Aes128Gcm };

size_t KeySize(Suite suite);
size_t SaltSize(Suite suite);

struct Keys {
    srtp::Suite Suite = Suite::Aes128Sha1_80;
    ByteView MasterKey;
    ByteView MasterSalt;
};

inline constexpr ErrorKind ErrRefused{"srtp: packet refused"};

// Starts the library now. The first start takes a tenth of a second or more, so call it early if
// there is time before the keys arrive. False when the library doesn't start.
bool Start();

struct endSession {
    void operator()(srtp_ctx_t_* session) const;
};
using session = std::unique_ptr<srtp_ctx_t_, endSession>;

class Sender {
public:
    static Result<Sender> New(const Keys& keys);

    // Both work in place; a buffer that is reused needs no new memory. After a failure the packet
    // must not be sent.
    //
    // A packet may be up to 16383 numbers older than the newest. It may be repeated, but only
    // unchanged: two contents under one number would reveal both.
    Result<void> Protect(Bytes& packet);
    Result<void> ProtectRTCP(Bytes& packet);

private:
    // The latest packets of a stream. The end of its tag identifies a packet's content.
    struct history {
        struct sent {
            uint32_t index = 0;  // the sequence number and its number of wraps; 0: nothing sent
            uint32_t tag = 0;
        };
        bool admit(uint16_t sequence, uint32_t tag);

        uint32_t newest = 0;
        std::vector<sent> latest;
    };

    explicit Sender(session own) : own(std::move(own)) {}

    session own;
    std::map<uint32_t, history> streams;
};

class Receiver {
public:
    static Result<Receiver> New(const Keys& keys);

    // Both work in place, on a buffer that begins at a multiple of four, and return the packet
    // within it. They refuse forged, damaged and repeated packets.
    Result<ByteView> Unprotect(std::span<uint8_t> datagram);
    Result<ByteView> UnprotectRTCP(std::span<uint8_t> datagram);

private:
    explicit Receiver(session own) : own(std::move(own)) {}

    session own;
};

}  // namespace tarnwel::srtp
