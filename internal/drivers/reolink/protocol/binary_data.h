#pragma once

#include "internal/drivers/reolink/protocol/message.h"

namespace tarnwel::reolink::protocol {

// Gives the octets of a series of replies that carry video or a picture. A camera enciphers none of
// them, all, or as many as each reply's extension says. Between none and all decides the first
// reply that looks right one way or the other.
class binaryData {
public:
    // `key` must outlive it.
    binaryData(ByteView key, bool (*looksPlain)(ByteView)) : key(key), looksPlain(looksPlain) {}

    // Holds as long as the message's views do, and until the next call.
    ByteView data(const Message& message);
    bool aes() const { return cipher == state::Aes; }

private:
    enum class state : uint8_t { Undecided, Plain, Aes };

    const ByteView key;
    bool (*const looksPlain)(ByteView);
    state cipher = state::Undecided;
    Bytes deciphered;
};

}  // namespace tarnwel::reolink::protocol
