#pragma once

#include <utility>

#include "base/bytes.h"
#include "base/result.h"

// SFrame (RFC 9605) protects whole media frames from end to end, also from servers that relay their
// packets.
//
//     TRY(auto key, NewKey(Suite::Aes256CtrSha512Tag80, kid, StreamBaseKey(sessionKey, ssrc)));
//     Sender sender = NewSender(std::move(key));
//     send(sender.Protect(frame));
namespace tarnwel::sframe {

inline constexpr ErrorKind ErrUnknownSuite{"sframe: unknown cipher suite"};
inline constexpr ErrorKind ErrBadHeader{"sframe: bad header"};
inline constexpr ErrorKind ErrWrongKeyID{"sframe: wrong key ID"};
inline constexpr ErrorKind ErrNotAuthentic{"sframe: authentication failed"};

// 1 to 5 are the RFC's; 6 to 8 use its counter-mode construction with AES-256 and SHA-512.
enum class Suite : uint16_t {
    Aes128CtrSha256Tag80 = 1,
    Aes128CtrSha256Tag64 = 2,
    Aes128CtrSha256Tag32 = 3,
    Aes128GcmSha256 = 4,
    Aes256GcmSha512 = 5,
    Aes256CtrSha512Tag80 = 6,
    Aes256CtrSha512Tag64 = 7,
    Aes256CtrSha512Tag32 = 8,
};

// The start of a protected frame. A number below 8 is written in the first octet. A larger one
// follows in the fewest octets; then X or Y is set, and K or C is its length less one.
//
//     | X K K K Y C C C | key ID… | counter… |
Bytes Header(uint64_t kid, uint64_t counter);

struct ParsedHeader {
    uint64_t KID = 0;
    uint64_t Counter = 0;
    size_t Length = 0;  // in octets
};

Result<ParsedHeader> ParseHeader(ByteView frame);

struct params;  // of a suite

// The key and salt of one key ID. It never changes, so threads may share it.
class Key {
public:
    size_t TagSize() const;

    // Never use a counter twice with one key. `metadata` is authenticated but not sent. Frames must
    // have less than 1 GiB.
    Bytes Seal(uint64_t counter, ByteView metadata, ByteView plain) const;
    // Keeps no record of counters: a replayed frame opens again.
    Result<Bytes> Open(ByteView metadata, ByteView frame) const;

private:
    friend Result<Key> NewKey(Suite suite, uint64_t kid, ByteView baseKey);
    Key(const params& suite, uint64_t kid, ByteView baseKey);

    Bytes nonce(uint64_t counter) const;

    const params* p;
    uint64_t kid;
    Bytes key;
    Bytes salt;
};

Result<Key> NewKey(Suite suite, uint64_t kid, ByteView baseKey);

// The base key of one RTP stream, so that each stream of a session can count from 0.
Bytes StreamBaseKey(ByteView sessionKey, uint32_t ssrc);

// Seals frames with the counters 0, 1, 2… Not thread-safe. It can't be copied, since a copy would
// use the counters again.
class Sender {
public:
    explicit Sender(Key key) : key(std::move(key)) {}
    Sender(Sender&&) = default;
    Sender& operator=(Sender&&) = default;

    Bytes Protect(ByteView frame) { return key.Seal(ctr++, {}, frame); }

private:
    Key key;
    uint64_t ctr = 0;
};

inline Sender NewSender(Key key) { return Sender(std::move(key)); }

}  // namespace tarnwel::sframe
