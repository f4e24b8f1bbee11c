#pragma once

#include <array>
#include <functional>
#include <memory>
#include <string_view>

#include "base/mutex.h"
#include "base/stream.h"
#include "platform/crypto/cipher.h"

namespace tarnwel::secure {

inline constexpr ErrorKind ErrBadFrame{"secure: bad frame"};

// Key material. The destructor wipes it from memory.
struct Secret : std::array<uint8_t, 32> {
    Secret() : array() {}
    Secret(const std::array<uint8_t, 32>& octets) : array(octets) {}  // NOLINT
    Secret(const Secret&) = default;
    Secret& operator=(const Secret&) = default;
    ~Secret();
};
using SessionKey = Secret;

// Derives a key from a shared secret (HKDF with SHA-512).
SessionKey Key(ByteView secret, std::string_view salt, std::string_view info);

// For the single encrypted messages of pairing. `label` has 8 octets and is the nonce.
Bytes Seal(const SessionKey& key, std::string_view label, ByteView plain);
Result<Bytes> Open(const SessionKey& key, std::string_view label, ByteView sealed);

// The nonce of a frame. Each direction has its own count from 0.
std::array<uint8_t, 12> Nonce(uint64_t frame);

// The encrypted session of a connection after pair-verify, in frames:
//
//     | length, 2 octets, low first | up to 1024 octets, encrypted | tag, 16 octets |
//
// One thread reads; any number may write, and their messages never interleave.
class Conn final : public Stream {
public:
    Conn(std::shared_ptr<Stream> link, const SessionKey& readKey, const SessionKey& writeKey);

    // After ErrBadFrame the session can't be used again. Skips empty frames.
    Result<size_t> Read(const Context& context, std::span<uint8_t> into) override;
    Result<void> Write(const Context& context, ByteView octets) override;
    // Writes a long message without holding all of it in memory: `next` returns one part after the
    // other, then an empty one. It must not wait or write.
    Result<void> WriteParts(const Context& context, const std::function<ByteView()>& next);
    void Close() override { link->Close(); }
    std::string Peer() const override { return link->Peer(); }
    std::string Local() const override { return link->Local(); }

private:
    Result<void> readFrame(const Context& context);
    Result<void> addFrame(ByteView plain, Bytes& frames) REQUIRES(writing);

    const std::shared_ptr<Stream> link;

    SessionKey readKey;  // this and the next three belong to the reading thread
    uint64_t framesRead = 0;
    Bytes pending;
    size_t taken = 0;  // of `pending`

    Mutex writing;  // held for a whole message, so that its frames stay in order
    crypto::ChaChaSealer sealer GUARDED_BY(writing);
    uint64_t framesWritten GUARDED_BY(writing) = 0;
};

}  // namespace tarnwel::secure
