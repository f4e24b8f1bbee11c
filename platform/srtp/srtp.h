#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <vector>

#include "base/bytes.h"
#include "base/result.h"

struct srtp_ctx_t_;

// Encrypted and authenticated RTP and RTCP (RFC 3711), by libsrtp2, which is started at its first
// use. A Sender or Receiver serves any number of streams with one key, for one thread at a time.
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

// Starts the library now, which takes a tenth of a second and more the first time: for those who
// have that time before they have their keys. False when it doesn't start.
bool Start();

struct endSession {
    void operator()(srtp_ctx_t_* session) const;
};
using session = std::unique_ptr<srtp_ctx_t_, endSession>;

class Sender {
public:
    static Result<Sender> New(const Keys& keys);

    // Both work in place; a buffer that is used again needs no new memory. After a failure it must
    // not be sent.
    //
    // A packet may be up to 16383 numbers older than the newest, and may be repeated, but only as
    // it was: other content under the same number would give away both.
    Result<void> Protect(Bytes& packet);
    Result<void> ProtectRTCP(Bytes& packet);

private:
    // What went out under each of a stream's latest numbers, known by the end of its tag.
    struct history {
        struct sent {
            uint32_t index = 0;  // the sequence number and how often it has wrapped; 0: nothing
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

    // Both work in place, on a buffer that begins at a multiple of four, and give the packet within
    // it. What is forged, damaged or repeated is refused.
    Result<ByteView> Unprotect(std::span<uint8_t> datagram);
    Result<ByteView> UnprotectRTCP(std::span<uint8_t> datagram);

private:
    explicit Receiver(session own) : own(std::move(own)) {}

    session own;
};

}  // namespace tarnwel::srtp
