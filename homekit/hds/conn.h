#pragma once

#include <memory>
#include <string>

#include "base/mutex.h"
#include "base/stream.h"
#include "homekit/hds/value.h"
#include "homekit/secure/secure.h"

namespace tarnwel::hds {

enum class MessageType : uint8_t { Event = 1, Request, Response };

// The content of one frame:
//
//     | length of the header, 1 octet | header, a dictionary | body, a dictionary |
struct Message {
    std::string Protocol;  // "control", "dataSend"
    std::string Topic;     // "hello", "open", …
    MessageType Type = MessageType::Event;
    int64_t ID = 0;      // of a request, and of the response to it
    int64_t Status = 0;  // of a response
    Value Body;          // a dictionary
};

Result<Bytes> encode(Dictionary header, Dictionary body);
Result<Message> decode(ByteView payload);

inline constexpr size_t MaxPayload = 0xFFFFF;

// The names are from the hub's view: we encrypt with Read and decrypt with Write.
struct StreamKeys {
    secure::SessionKey Read;
    secure::SessionKey Write;
};

// `shared` is the secret of the HomeKit session in which the hub requested the stream.
StreamKeys Keys(ByteView shared, ByteView controllerSalt, ByteView accessorySalt);

// Each direction counts its frames from 0. The first four octets are authenticated too.
//
//     | type | length, 3 octets, high first | payload, encrypted | tag, 16 octets |
struct frame {
    std::array<uint8_t, 4> header{};
    Bytes sealed;

    Result<Bytes> open(const secure::SessionKey& key, uint64_t counter) const;
};

Result<Bytes> Seal(const secure::SessionKey& key, uint64_t counter, ByteView payload);
Result<frame> readFrame(const Context& context, Stream& link);

// A hub's connection, from its second frame on. Any thread may send and close.
class Conn {
public:
    // It ends when `context` or the hub's `pairing` ends.
    Conn(const Context& context, const Context& pairing, std::shared_ptr<Stream> link,
         std::string controller, const StreamKeys& keys);

    const std::string Controller;  // the hub's pairing id

    // A write that fails, or takes more than 10 s, closes the connection. A message that can't be
    // encoded or is too long leaves it open.
    Result<void> SendEvent(std::string_view protocol, std::string_view topic, Dictionary body);
    Result<void> SendResponse(std::string_view protocol, std::string_view topic, int64_t id,
                              int status, Dictionary body);

    const Context& Done() const { return life; }  // ends with the connection
    void Close();

    Result<Message> read();  // for the server's thread alone

private:
    Result<void> write(Dictionary header, Dictionary body);

    Scope life;
    const std::shared_ptr<Stream> link;
    const StreamKeys keys;
    uint64_t framesRead = 1;  // the hello was the first

    Mutex writing;  // held for a whole frame, so that frames are sent in the order of their numbers
    uint64_t framesWritten GUARDED_BY(writing) = 0;

    const EndHook withPairing;  // last, since it closes the connection
};

using ConnPtr = std::shared_ptr<Conn>;

}  // namespace tarnwel::hds
