#pragma once

#include "internal/drivers/reolink/protocol/message.h"

namespace tarnwel::reolink::protocol {

// Extracts the data from a series of replies with video or a picture. Some cameras encipher none of
// it, some all, and some as many octets as each reply's extension says. To tell none from all, it
// tries both until one gives data that `looksPlain` accepts.
class binaryData {
public:
    // `session` must outlive it.
    binaryData(const Cipher& session, bool (*looksPlain)(ByteView))
        : session(session), looksPlain(looksPlain) {}

    // The result is valid as long as the message's views, but only until the next call.
    ByteView data(const Message& message);
    bool enciphered() const { return found == state::Enciphered; }

private:
    enum class state : uint8_t { Undecided, Plain, Enciphered };

    const Cipher& session;
    bool (*const looksPlain)(ByteView);
    state found = state::Undecided;
    Bytes deciphered;
};

}  // namespace tarnwel::reolink::protocol
