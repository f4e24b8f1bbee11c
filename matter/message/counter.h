#pragma once

#include <cstdint>

#include "base/result.h"
#include "platform/crypto/random.h"

namespace tarnwel::message {

inline constexpr ErrorKind ErrDuplicateCounter{"message: duplicate message counter"};
inline constexpr ErrorKind ErrNotSynced{"message: peer counter not synchronised"};
inline constexpr ErrorKind ErrCounterExhausted{"message: message counter exhausted"};

// Numbers the messages that this node sends, from a random start below 2^28. Never wraps.
class LocalCounter {
public:
    explicit LocalCounter(crypto::Random& random);
    explicit LocalCounter(uint32_t last) : last(last) {}

    Result<uint32_t> Next();

private:
    uint32_t last;
};

// Remembers which of a peer's last 33 messages have arrived, to refuse duplicates.
//
// Verify checks a received counter and changes nothing, except that it may accept a first counter.
// Commit records the counter once the message has proved authentic. Session counters only rise;
// those of groups and of unencrypted messages start again after 2^32.
class PeerCounter {
public:
    void Sync(uint32_t counter);  // `counter` is the highest one received
    bool Synced() const { return synced; }

    Result<void> VerifyEncryptedUnicast(uint32_t counter) const;
    Result<void> VerifyGroup(uint32_t counter) const;
    Result<void> VerifyOrTrustFirstGroup(uint32_t counter);
    // An unencrypted counter may be far behind: the peer may have restarted.
    Result<void> VerifyUnencrypted(uint32_t counter);

    void CommitEncryptedUnicast(uint32_t counter);
    void CommitGroup(uint32_t counter);
    void CommitUnencrypted(uint32_t counter);

private:
    enum class place : uint8_t { Received, Missing, TooOld };
    place placeOf(uint32_t counter) const;
    Result<void> verifyEncrypted(uint32_t counter, bool ahead) const;
    void commit(uint32_t counter, bool ahead);

    bool synced = false;
    uint32_t max = 0;
    uint32_t window = 0;  // bit i: max - 1 - i has been received
};

}  // namespace tarnwel::message
