#pragma once

#include <functional>
#include <vector>

#include "base/backoff.h"
#include "platform/crypto/random.h"

// SCTP (RFC 9260), as far as WebRTC's data channels need it of a side that has nothing to say.
namespace tarnwel::sctp {

// One association over a DTLS connection (RFC 8261). The peer can open data channels (RFC 8832);
// what it says on them is acknowledged and dropped.
//
// It has no socket and no timer. Not thread-safe.
class Association {
public:
    // Begins at once. The peer may begin too. `send` gets one packet at a time, here and within the
    // calls below. `clock` must outlive the association.
    Association(const Clock& clock, crypto::Random& random, std::function<void(ByteView)> send);

    void Receive(ByteView packet);  // ignores what it can't use
    void Tick();                    // call it when that is Due
    MonoTime Due() const { return resendAt; }

private:
    // A chunk that is sent again until the peer answers it.
    struct unanswered {
        uint8_t type;
        uint32_t number = 0;  // of a data chunk
        Bytes value;
    };

    void take(uint8_t type, uint8_t flags, ByteView value);
    void takeGreeting(uint8_t type, ByteView value);
    void takeData(uint8_t flags, ByteView value);
    void opened();
    void end();
    void sendUntilAnswered(unanswered chunk);
    void dropAnswered(const std::function<bool(const unanswered&)>& isAnswered);
    Bytes greeting() const;
    void transmit(uint8_t type, ByteView value);

    const Clock& clock;
    const std::function<void(ByteView)> send;
    const uint32_t ownTag;  // each side's packets begin with the other's tag
    uint32_t theirTag = 0;
    uint32_t nextNumber;      // of our data chunks
    uint32_t lastNumber = 0;  // of the peer's data chunks that have arrived without a gap
    bool isOpen = false;

    std::vector<unanswered> waiting;
    MonoTime resendAt = MonoTime::max();
    int tries = 0;
    Backoff pauses;
};

}  // namespace tarnwel::sctp
