/*
 * Numbers outgoing messages and detects repeated incoming ones. A peer's state is its highest
 * counter and a 32-bit window of those just below it. The Verify methods decide whether a counter
 * is new and the Commit methods then record it, and both take the same view of what is ahead: a
 * plain comparison for unicast sessions, a rolling one for the others.
 */
#include "matter/message/counter.h"

#include <limits>

namespace tarnwel::message {

namespace {

constexpr uint32_t windowLength = 32;

// The subtraction wraps, so the distance holds across the end of the range: from 0xFFFFFFF0 to 5
// it is 21, which is ahead. A distance of 2^31 or more counts as behind.
bool aheadRolling(uint32_t counter, uint32_t max) {
    return counter != max && counter - max < 0x80000000;
}

}  // namespace

LocalCounter::LocalCounter(crypto::Random& random)
    : last(ReadLittle<uint32_t>(random.Octets(4)) & 0x0FFFFFFF) {}

Result<uint32_t> LocalCounter::Next() {
    // Checked before the increment, so `last` stays at its limit and every later call fails too.
    if (last == std::numeric_limits<uint32_t>::max()) return ErrCounterExhausted;
    return ++last;
}

void PeerCounter::Sync(uint32_t counter) {
    synced = true;
    max = counter;
    // The 32 counters below the new highest one count as missing, so each of them is still
    // accepted once.
    window = 0;
}

// Looks up a counter that is not above `max`.
PeerCounter::place PeerCounter::placeOf(uint32_t counter) const {
    const uint32_t behind = max - counter;
    if (behind == 0) return place::Received;
    if (behind > windowLength) return place::TooOld;
    // With `max` at 100, counter 99 is bit 0 and 68 is bit 31; 67 is already too old.
    return (window >> (behind - 1) & 1) != 0 ? place::Received : place::Missing;
}

Result<void> PeerCounter::VerifyEncryptedUnicast(uint32_t counter) const {
    return verifyEncrypted(counter, counter > max);
}

Result<void> PeerCounter::VerifyGroup(uint32_t counter) const {
    return verifyEncrypted(counter, aheadRolling(counter, max));
}

Result<void> PeerCounter::verifyEncrypted(uint32_t counter, bool ahead) const {
    if (!synced) return ErrNotSynced;
    if (ahead || placeOf(counter) == place::Missing) return {};
    // Also the answer for a counter too old for the window, since nobody can tell any more whether
    // it arrived.
    return ErrDuplicateCounter;
}

Result<void> PeerCounter::VerifyOrTrustFirstGroup(uint32_t counter) {
    if (synced) return VerifyGroup(counter);
    Sync(counter);
    return {};
}

Result<void> PeerCounter::VerifyUnencrypted(uint32_t counter) {
    if (!synced) {
        // This already records the counter, so a commit of the same one changes nothing.
        Sync(counter);
        return {};
    }
    // Unlike an encrypted counter, one that is too old passes here.
    if (aheadRolling(counter, max) || placeOf(counter) != place::Received) return {};
    return ErrDuplicateCounter;
}

void PeerCounter::CommitEncryptedUnicast(uint32_t counter) { commit(counter, counter > max); }

void PeerCounter::CommitGroup(uint32_t counter) { commit(counter, aheadRolling(counter, max)); }

void PeerCounter::CommitUnencrypted(uint32_t counter) {
    commit(counter, aheadRolling(counter, max));
}

// Refuses nothing, so the counter must have passed the matching Verify. One that is behind the
// window becomes the new `max` with an empty window: after 5000, a 4000 gives a wrapped `by` far
// above 32.
void PeerCounter::commit(uint32_t counter, bool ahead) {
    const uint32_t behind = max - counter;
    if (behind == 0) return;
    if (!ahead && behind <= windowLength) {
        window |= uint32_t{1} << (behind - 1);
        return;
    }
    // The old highest counter moves into the window with those below it. 64 bits, since all of them
    // may be shifted out at once.
    const uint32_t by = counter - max;
    // From 100 to 132, `by` is 32 and the bit for 100 ends up as bit 31, the last one. From 100 to
    // 133 it would fall out, so the window becomes 0.
    const uint64_t received = uint64_t{window} << 1 | 1;
    window = by <= windowLength ? static_cast<uint32_t>(received << (by - 1)) : 0;
    max = counter;
}

}  // namespace tarnwel::message
